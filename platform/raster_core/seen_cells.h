// The cells that a plane shows of a part of a raster. They are counted from the raster's corner, coarse ones too: what
// depends on where they lie is the same in whatever window they are read.
#pragma once

#include "platform/raster_core/pixel_source.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vexa {

struct SeenCells {
    GridGeometry grid;
    CellWindow window;

    SeenCells(const GridGeometry& raster, const CellArea& area, int32_t columns, int32_t rows) {
        const double across = area.columns / columns, down = area.rows / rows;
        double column = std::round(area.column / across), row = std::round(area.row / down);
        constexpr double most = std::numeric_limits<int32_t>::max();
        const double allColumns = std::ceil(raster.columns / across), allRows = std::ceil(raster.rows / down);
        grid = {raster.left,
                raster.top,
                raster.cellWidth * across,
                raster.cellHeight * down,
                static_cast<int32_t>(std::min(allColumns, most)),
                static_cast<int32_t>(std::min(allRows, most))};
        const bool areTooMany = allColumns > most || allRows > most;  // parts of cells of a wide mosaic
        if (areTooMany || column * across != area.column || row * down != area.row) {  // they begin within others
            grid.left += area.column * raster.cellWidth, grid.top -= area.row * raster.cellHeight;
            column = row = 0;
        }
        window = {static_cast<int64_t>(column), static_cast<int64_t>(row), columns, rows};
    }
};

}  // namespace vexa
