// One octave of the scale space of SIFT (Lowe 2004). The image is smoothed in steps until it can be halved, and spots
// are the extrema of the differences between these steps. Rows are computed from top to bottom when they are needed and
// soon dropped, so that a large image takes little memory.
#pragma once

#include "matching/gray_image.h"

#include <array>
#include <functional>

namespace vexa {

struct SiftPoint {
    float column = 0, row = 0;  // in pixels of the octave, later of the image
    float scale = 0;            // of the smoothing that shows the point best
    float orientation = 0;      // radians, counterclockwise from the right
    float peak = 0;
    std::array<uint8_t, 128> descriptor;
};

struct SiftOctave {
    static constexpr int32_t border = 5;       // pixels along the edges that aren't searched
    static constexpr float firstScale = 1.6f;  // of the smoothing that an octave starts with

    int32_t columns, rows;
    std::function<void(int32_t row, float* pixels)> source;  // asked for each row in turn, from the first to the last
    float smoothing;                                         // what the source still lacks; 0: nothing
    float peakThreshold;
    bool allDirections;
    std::function<bool(const SiftPoint&)> isWanted;  // asked before a spot is described; empty: all are wanted

    // Passes on the points in order, and fills the image of the next octave (half as large) unless `next` is null.
    void search(const std::function<void(const SiftPoint&)>& found, GrayImage* next) const;
};

}  // namespace vexa
