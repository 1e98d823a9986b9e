// One octave of an image's scales: the image more and more smoothed until it can be halved, and the spots that stand out
// from one step to the next. Rows are computed from top to bottom as they are wanted and soon forgotten, so that a large
// image takes little memory.
#pragma once

#include "matching/gray_image.h"

#include <array>
#include <functional>

namespace vexa {

struct SiftPoint {
    float column = 0, row = 0;  // in pixels of the octave, later of the image
    float scale = 0;            // of the smoothing that shows it best
    float orientation = 0;      // radians against the clock, from the right
    float peak = 0;
    std::array<uint8_t, 128> descriptor;
};

struct SiftOctave {
    static constexpr int32_t border = 5;       // pixels in which none are looked for
    static constexpr float firstScale = 1.6f;  // of the smoothing that an octave starts with

    int32_t columns, rows;
    std::function<void(int32_t row, float* pixels)> source;  // from the first row to the last
    float smoothing;                                         // that the source still needs; 0: none
    float peakThreshold;
    bool allDirections;
    std::function<bool(const SiftPoint&)>
        wanted;  // the others are handed on without a descriptor; none: all are wanted

    // Hands on the points in order, and fills the next octave's image (half as large), where one is wanted.
    void search(const std::function<void(const SiftPoint&)>& found, GrayImage* next) const;
};

}  // namespace vexa
