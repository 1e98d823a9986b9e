// The cells of a surface that is made tile by tile. Each tile counts them in the same way, though its edges may differ from
// whole cells by rounding errors, so that each point belongs to a single tile.
#pragma once

#include "platform/raster_core/grid_geometry.h"

#include <cmath>

namespace vexa {

class SurfaceCells {
public:
    SurfaceCells(const Box2& tile, double size)
        : size_(size), left_(offsetOf(tile.xMin)), bottom_(offsetOf(tile.yMin)) {}

    // Columns run to the right, and rows run up.
    int64_t columnAt(double x) const { return static_cast<int64_t>(std::floor((x - left_) / size_)); }
    int64_t rowAt(double y) const { return static_cast<int64_t>(std::floor((y - bottom_) / size_)); }
    Coord cornerOf(int64_t column, int64_t row) const {
        return {left_ + static_cast<double>(column) * size_, bottom_ + static_cast<double>(row) * size_};
    }
    // The cells whose centres are inside.
    CellWindow in(const Box2& area) const {
        const int64_t column = columnAt(area.xMin + size_ / 2), row = rowAt(area.yMin + size_ / 2);
        return {column, row, columnAt(area.xMax + size_ / 2) - column, rowAt(area.yMax + size_ / 2) - row};
    }
    Box2 areaOf(const CellWindow& window) const {
        const Coord low = cornerOf(window.column, window.row),
                    high = cornerOf(window.column + window.columns, window.row + window.rows);
        return {low.x, low.y, high.x, high.y};
    }

private:
    double offsetOf(double edge) const {
        const double cells = edge / size_;
        return std::round((cells - std::floor(cells + 5e-5)) * 1e4) / 1e4 * size_;
    }

    const double size_, left_, bottom_;
};

}  // namespace vexa
