// The division of a raster into blocks, which are numbered row by row.
#pragma once

#include "distance_engine/frame/grid.h"
#include "platform/raster_core/grid_geometry.h"

#include <algorithm>

namespace vexa {

using fmm::Box;

struct BlockGrid {
    Box area;  // the cells to process
    int32_t blockWidth = 1, blockHeight = 1;

    int32_t columns() const { return (area.width + blockWidth - 1) / blockWidth; }
    int32_t rows() const { return (area.height + blockHeight - 1) / blockHeight; }
    int32_t count() const { return columns() * rows(); }
    Box block(int32_t index) const {
        return fmm::intersection(area, {area.column + index % columns() * blockWidth,
                                        area.row + index / columns() * blockHeight, blockWidth, blockHeight});
    }
    int32_t blockOf(int32_t column, int32_t row) const {
        return (row - area.row) / blockHeight * columns() + (column - area.column) / blockWidth;
    }
    // Calls work(index) for each block that has cells in the box.
    template<class Work> void forEachIn(const Box& box, Work&& work) const {
        const Box part = fmm::intersection(area, box);
        if (part.empty()) return;
        const int32_t first = blockOf(part.column, part.row), last = blockOf(part.endColumn() - 1, part.endRow() - 1);
        for (int32_t row = first / columns(); row <= last / columns(); ++row)
            for (int32_t column = first % columns(); column <= last % columns(); ++column)
                work(row * columns() + column);
    }
};

// The cells to process if only an extent is of interest: all tiles that it touches. Null means the whole raster.
Box touchedPart(const GridGeometry& cells, const Box2* extent, int32_t tileWidth, int32_t tileHeight);

}  // namespace vexa
