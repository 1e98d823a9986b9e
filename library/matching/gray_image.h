// One band of an image as floats, row after row: the input of all matching. A pixel without data (a hole) is NaN and
// takes part in nothing. Places count from the centre of the first pixel, rows downwards.
#pragma once

#include "platform/raster_core/pixel_source.h"

#include <cmath>
#include <limits>
#include <vector>

namespace vexa {

struct GrayImage {
    static constexpr float hole = std::numeric_limits<float>::quiet_NaN();

    int32_t columns = 0, rows = 0;
    std::vector<float> pixels;

    GrayImage() = default;
    GrayImage(int32_t columns, int32_t rows, float value = hole)
        : columns(columns), rows(rows), pixels(static_cast<size_t>(columns) * static_cast<size_t>(rows), value) {}

    float* row(int32_t y) { return pixels.data() + static_cast<size_t>(y) * static_cast<size_t>(columns); }
    const float* row(int32_t y) const { return pixels.data() + static_cast<size_t>(y) * static_cast<size_t>(columns); }
    bool contains(int64_t x, int64_t y) const { return x >= 0 && y >= 0 && x < columns && y < rows; }
    float valueAt(int64_t x, int64_t y) const {  // outside the image: a hole
        return contains(x, y) ? row(static_cast<int32_t>(y))[x] : hole;
    }
    // Cuts out a window. Pixels beyond the edge are holes, so that the middle of the window is the same place
    // everywhere.
    GrayImage part(const CellWindow& window) const;
};

// Reads a window of a band (bands count from 1). Pixels beyond the source are holes.
GrayImage readGray(const PixelSource& source, int32_t band, const CellWindow& window);
// Reads an area in so many columns and rows.
GrayImage readGray(const PixelSource& source, int32_t band, const CellArea& area, int32_t columns, int32_t rows,
                   Resampling resampling = Resampling::bilinear);

}  // namespace vexa
