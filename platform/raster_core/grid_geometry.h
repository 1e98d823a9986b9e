// Where the cells of a raster lie: the upper left corner, the size of a cell and how many there are. Columns run to the
// right, rows run down. Fitting an area to cells, snapping to another grid and finding cells all happen here, so that
// no two parts of the system round differently by accident; where they differ on purpose, the rounding is an argument.
#pragma once

#include "platform/geometry/shape.h"

#include <cstdint>
#include <utility>

namespace vexa {

// How many cells a length makes when it isn't a whole number of them.
enum class CellCount {
    nearest,
    whole,     // only those that fit
    covering,  // all that are touched; up to a millionth of a cell too much doesn't count
};
int32_t cellsIn(double length, double cellSize, CellCount count = CellCount::nearest);

// Cells of a grid; they may lie outside of it.
struct CellWindow {
    int64_t column = 0, row = 0, columns = 0, rows = 0;
    bool operator==(const CellWindow&) const = default;
    bool isEmpty() const { return columns <= 0 || rows <= 0; }
    CellWindow common(const CellWindow& other) const;
};

struct GridGeometry {
    double left = 0, top = 0;
    double cellWidth = 1, cellHeight = 1;
    int32_t columns = 0, rows = 0;

    // The area's upper left corner stays where it is; its other sides move to the edge of a cell. Raises E_FAIL for an
    // empty area or a cell size that is none.
    static GridGeometry fitted(const Box2& area, double cellWidth, double cellHeight,
                               CellCount count = CellCount::nearest);
    static GridGeometry divided(const Box2& area, int32_t columns, int32_t rows);

    bool operator==(const GridGeometry&) const = default;
    Box2 extent() const;

    bool hasSquareCells() const;
    GridGeometry withSquareCells(CellCount count = CellCount::nearest) const;  // the shorter side is kept
    // Moved by at most half a cell, so that its cells lie on those of a grid with this corner.
    GridGeometry snappedTo(double cornerX, double cornerY) const;

    CellWindow window(const Box2& area, CellCount count = CellCount::covering) const;  // not cut to the grid
    Box2 extentOf(const CellWindow& window) const;
    Coord centreOf(int64_t column, int64_t row) const {
        return {left + (column + 0.5) * cellWidth, top - (row + 0.5) * cellHeight};
    }
    // Column and row of a place, in cells from the upper left corner; between 0 and 1 inside the first.
    Coord cellsAt(Coord place) const { return {(place.x - left) / cellWidth, (top - place.y) / cellHeight}; }

    // Cells are numbered from 1, row after row.
    int64_t cellCount() const { return int64_t{columns} * rows; }
    int64_t idOf(int64_t column, int64_t row) const { return row * columns + column + 1; }
    std::pair<int32_t, int32_t> cellOf(
        int64_t id) const;  // column and row; raises E_INVALIDARG for an id that no cell has
};

}  // namespace vexa
