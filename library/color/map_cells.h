// Cells of a window, expressed in a grid that begins at the map's origin. A cell has exactly the same position in every
// window that contains it, to the last bit, and so have values computed from the position.
#pragma once

#include "platform/raster_core/grid_geometry.h"

#include <cmath>

namespace vexa {

struct MapCells {
    GridGeometry grid;
    CellWindow window;

    explicit MapCells(const GridGeometry& cells) : grid(cells) {
        const auto x = Start(cells.left / cells.cellWidth), y = Start(-cells.top / cells.cellHeight);
        window = {x.cells, y.cells, cells.columns, cells.rows};
        grid.left = x.fraction * cells.cellWidth;
        grid.top = -y.fraction * cells.cellHeight;
    }
    Coord centreOf(int64_t column, int64_t row) const {
        return grid.centreOf(window.column + column, window.row + row);
    }

private:
    struct Start {
        int64_t cells;
        double fraction;  // fraction of a cell, rounded, as the last digits depend on the window
        explicit Start(double at)
            : cells(static_cast<int64_t>(std::floor(at + 0.25))),
              fraction(std::round((at - static_cast<double>(cells)) * 65536) / 65536) {}
    };
};

}  // namespace vexa
