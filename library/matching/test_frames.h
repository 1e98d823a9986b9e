// Frames of the simulated flight, for the tests of matching.
#pragma once

#include "library/registration/base/test_block.h"
#include "matching/gray_image.h"

#include <map>

namespace vexa {

inline const GrayImage& testFrame(int number) {
    static std::map<int, GrayImage> made;  // to draw them takes a while
    GrayImage& image = made[number];
    if (image.columns > 0) return image;
    image = GrayImage(TestBlock::columns, TestBlock::rows);
    const auto camera = TestBlock::cameraOf(number);
    for (int y = 0; y < image.rows; ++y)
        for (int x = 0; x < image.columns; ++x)
            image.row(y)[x] = static_cast<float>(
                std::floor(TestBlock::colourAt(TestBlock::groundAt(camera, x, y), 1) * 255 + 0.5) / 255);
    return image;
}

// The distance between a place in the second frame and the one where it really shows the same ground as the first.
inline double missOf(int from, double column, double row, int to, double seenColumn, double seenRow) {
    const auto there =
        TestBlock::pixelOf(TestBlock::cameraOf(to), TestBlock::groundAt(TestBlock::cameraOf(from), column, row));
    return std::hypot(there.column - seenColumn, there.row - seenRow);
}

}  // namespace vexa
