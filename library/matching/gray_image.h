// One band of an image as numbers, row after row, as all of matching sees it. A pixel that isn't there (a hole) is no number,
// and takes part in nothing. Places count from the centre of the first pixel, rows downwards.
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
    float at(int64_t x, int64_t y) const {  // a hole outside
        return contains(x, y) ? row(static_cast<int32_t>(y))[x] : hole;
    }
    // Cells that lie outside are holes, so that a window around a place has it in its middle everywhere.
    GrayImage part(const CellWindow& window) const;
};

// A window of a band (they count from 1); it may reach beyond the source, where all are holes.
GrayImage readGray(const PixelSource& source, int32_t band, const CellWindow& window);

}  // namespace vexa
