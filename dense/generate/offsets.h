// Compares two pictures whose rows show the same ground, and tells how far each pixel of the left one lies further to the
// left in the right one.
#pragma once

#include <opencv2/core.hpp>

namespace vexa {

struct Picture {
    cv::Mat pixels;  // bytes: one band, or red, green and blue
    cv::Mat1b mask;  // 0 where there is no data
};

// The offsets to look for, in pixels.
struct OffsetRange {
    int from = 0, count = 0;  // the count is a multiple of 16

    int end() const { return from + count; }
    // So many columns have to be there on both sides of those that are compared.
    int margin() const { return std::max(end(), 0) + std::max(-from, 0) + 1; }
};

inline constexpr int offsetParts = 16;          // offsets are in these parts of a pixel
inline constexpr int16_t noOffset = INT16_MIN;  // nothing was found

// Leaves out the `margin` columns on both sides of the pictures, and specks of up to so many pixels.
cv::Mat1s offsetsBetween(const Picture& left, const Picture& right, const OffsetRange& range, int margin,
                         int largestSpeck);

}  // namespace vexa
