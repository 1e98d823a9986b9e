// The grid of the cells that a plane shows of a part of a raster. Cells of all sizes are counted from the raster's
// corner, so results that depend on the cell's position don't depend on the window that is read.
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
        const double columnStep = area.columns / columns, rowStep = area.rows / rows;
        double column = std::round(area.column / columnStep), row = std::round(area.row / rowStep);
        constexpr double maxCount = std::numeric_limits<int32_t>::max();
        const double allColumns = std::ceil(raster.columns / columnStep), allRows = std::ceil(raster.rows / rowStep);
        grid = {raster.left,
                raster.top,
                raster.cellWidth * columnStep,
                raster.cellHeight * rowStep,
                static_cast<int32_t>(std::min(allColumns, maxCount)),
                static_cast<int32_t>(std::min(allRows, maxCount))};
        const bool areTooMany =
            allColumns > maxCount || allRows > maxCount;  // fractions of cells in a very wide mosaic
        // A window that begins within a cell gets a grid of its own.
        if (areTooMany || column * columnStep != area.column || row * rowStep != area.row) {
            grid.left += area.column * raster.cellWidth;
            grid.top -= area.row * raster.cellHeight;
            column = row = 0;
        }
        window = {static_cast<int64_t>(column), static_cast<int64_t>(row), columns, rows};
    }
};

}  // namespace vexa
