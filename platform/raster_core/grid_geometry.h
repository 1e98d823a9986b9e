// The position of a raster's cells: the upper left corner, the cell size and the number of cells. Columns run to the
// right, rows run down. All fitting of areas to cells, snapping to other grids and finding of cells is done here, so
// that the whole system rounds in the same way; intended differences are arguments.
#pragma once

#include "platform/geometry/shape.h"

#include <cstdint>
#include <utility>

namespace vexa {

// How a length that isn't a multiple of the cell size is converted to a number of cells.
enum class CellRounding {
    nearest,
    whole,     // only cells that lie completely inside
    covering,  // all cells that are touched by more than a millionth of their size
};
int32_t cellsIn(double length, double cellSize, CellRounding rounding = CellRounding::nearest);

// A range of cells, which may go beyond the grid.
struct CellWindow {
    int64_t column = 0, row = 0, columns = 0, rows = 0;
    bool operator==(const CellWindow&) const = default;
    bool isEmpty() const { return columns <= 0 || rows <= 0; }
    CellWindow intersection(const CellWindow& other) const;
};

struct GridGeometry {
    double left = 0, top = 0;
    double cellWidth = 1, cellHeight = 1;
    int32_t columns = 0, rows = 0;

    // Fits a grid to an area. The upper left corner stays; the other sides move to cell edges. Raises E_FAIL for an
    // empty area or an invalid cell size.
    static GridGeometry fitted(const Box2& area, double cellWidth, double cellHeight,
                               CellRounding rounding = CellRounding::nearest);
    static GridGeometry divided(const Box2& area, int32_t columns, int32_t rows);

    bool operator==(const GridGeometry&) const = default;
    Box2 extent() const;

    bool hasSquareCells() const;
    // The new cells have the shorter side of the present ones.
    GridGeometry withSquareCells(CellRounding rounding = CellRounding::nearest) const;
    // Shifts the grid by at most half a cell, so that its cells are aligned with those of a grid with this corner.
    GridGeometry snappedTo(double cornerX, double cornerY) const;

    CellWindow window(const Box2& area,
                      CellRounding rounding = CellRounding::covering) const;  // not clipped to the grid
    Box2 extentOf(const CellWindow& window) const;
    Coord centreOf(int64_t column, int64_t row) const {
        return {left + (column + 0.5) * cellWidth, top - (row + 0.5) * cellHeight};
    }
    // The column and row of a place as real numbers, counted from the upper left corner; between 0 and 1 in the first
    // cell.
    Coord cellsAt(Coord place) const { return {(place.x - left) / cellWidth, (top - place.y) / cellHeight}; }

    // Cell ids start at 1 and increase row by row.
    int64_t cellCount() const { return int64_t{columns} * rows; }
    int64_t idOf(int64_t column, int64_t row) const { return row * columns + column + 1; }
    std::pair<int32_t, int32_t> cellOf(int64_t id) const;  // column and row; raises E_INVALIDARG for an invalid id
};

}  // namespace vexa
