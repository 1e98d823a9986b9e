/*
 * Converts between coordinates and cells of a raster grid. Lengths and positions are divided by
 * the cell size and then pass through roundCells(), so that fitting a grid to an area and finding
 * the window of an area tolerate the same rounding errors. Coordinates increase upwards but rows
 * downwards, which is why vertical terms are subtracted from the top.
 */
#include "platform/raster_core/grid_geometry.h"

#include "platform/com/error.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

constexpr double sliver = 1e-6;  // as a share of a cell

// For 3.2 cells, `nearest` and `whole` give 3 and `covering` gives 4; for 3.0000001, all give 3.
// Adding 0.5 before std::floor rounds halves up for negative positions too, so -2.5 becomes -2.
double roundCells(double cells, CellRounding rounding) {
    switch (rounding) {
        case CellRounding::nearest: return std::floor(cells + 0.5);
        // Rounding errors: 0.3 / 0.1 is slightly less than 3.
        case CellRounding::whole: return std::floor(cells + sliver);
        case CellRounding::covering: return std::ceil(cells - sliver);
    }
    return cells;
}

}  // namespace

int32_t cellsIn(double length, double cellSize, CellRounding rounding) {
    // The negated comparisons also reject not-a-number. A length of 0 is allowed and gives no
    // cells.
    if (!(cellSize > 0) || !(length >= 0)) fail(E_FAIL, "An area or a cell has no size.");
    const double cells = roundCells(length / cellSize, rounding);
    if (!(cells <= INT32_MAX)) fail(E_FAIL, "The cells are too small for this area.");
    return static_cast<int32_t>(cells);
}

// Windows that don't overlap give 0 columns or rows, not negative ones. Columns 0 to 9 and 8 to 12
// share 2, beginning at 8.
CellWindow CellWindow::intersection(const CellWindow& other) const {
    const int64_t left = std::max(column, other.column), top = std::max(row, other.row);
    return {left, top, std::max<int64_t>(0, std::min(column + columns, other.column + other.columns) - left),
            std::max<int64_t>(0, std::min(row + rows, other.row + other.rows) - top)};
}

// With a width of 10 and cells of 3, `nearest` gives 3 columns that end at 9, and `covering` gives
// 4 that end at 12.
GridGeometry GridGeometry::fitted(const Box2& area, double cellWidth, double cellHeight, CellRounding rounding) {
    return {area.xMin,
            area.yMax,
            cellWidth,
            cellHeight,
            cellsIn(area.width(), cellWidth, rounding),
            cellsIn(area.height(), cellHeight, rounding)};
}

// Keeps all four sides and adapts the cell size, while fitted() keeps the cell size and moves
// sides.
GridGeometry GridGeometry::divided(const Box2& area, int32_t columns, int32_t rows) {
    if (columns < 1 || rows < 1 || !(area.width() > 0) || !(area.height() > 0))
        fail(E_FAIL, "The area has no size, and so no cells.");
    return {area.xMin, area.yMax, area.width() / columns, area.height() / rows, columns, rows};
}

Box2 GridGeometry::extent() const { return extentOf({0, 0, columns, rows}); }

Box2 GridGeometry::extentOf(const CellWindow& w) const {
    return {left + w.column * cellWidth, top - (w.row + w.rows) * cellHeight, left + (w.column + w.columns) * cellWidth,
            top - w.row * cellHeight};
}

bool GridGeometry::hasSquareCells() const { return std::abs(1 - cellWidth / cellHeight) <= 1e-6; }

GridGeometry GridGeometry::withSquareCells(CellRounding rounding) const {
    if (hasSquareCells()) return *this;
    const double side = std::min(cellWidth, cellHeight);
    return fitted(extent(), side, side, rounding);
}

// With cells of 2 and a corner at 0, a left side of 5.3 is 2.65 cells away and moves to 3 cells,
// which is 6. Cell size and counts stay.
GridGeometry GridGeometry::snappedTo(double cornerX, double cornerY) const {
    GridGeometry moved = *this;
    moved.left = cornerX + std::floor((left - cornerX) / cellWidth + 0.5) * cellWidth;
    moved.top = cornerY - std::floor((cornerY - top) / cellHeight + 0.5) * cellHeight;
    return moved;
}

// For an area from column 2.3 to 5.6, `covering` gives columns 2 to 5 and `whole` gives 3 and 4.
// An area inside a single cell has no whole cells, and the count is then raised from -1 to 0.
CellWindow GridGeometry::window(const Box2& area, CellRounding rounding) const {
    if (area.isEmpty()) return {};
    const Coord first = cellsAt({area.xMin, area.yMax}), last = cellsAt({area.xMax, area.yMin});
    // The near side is rounded in the opposite direction: `covering` includes the cell that the side cuts, `whole`
    // excludes it.
    const CellRounding nearRounding = rounding == CellRounding::covering ? CellRounding::whole
                                      : rounding == CellRounding::whole  ? CellRounding::covering
                                                                         : rounding;
    // The limits keep distant places within int64_t, also when the columns are subtracted.
    const auto cell = [](double at, CellRounding how) {
        return static_cast<int64_t>(std::clamp(roundCells(at, how), -9e15, 9e15));
    };
    const int64_t column = cell(first.x, nearRounding), row = cell(first.y, nearRounding);
    return {column, row, std::max<int64_t>(0, cell(last.x, rounding) - column),
            std::max<int64_t>(0, cell(last.y, rounding) - row)};
}

// The reverse of idOf(): with 5 columns, id 7 is column 1 in row 1. A grid without cells rejects
// every id, so the division by `columns` isn't reached with 0.
std::pair<int32_t, int32_t> GridGeometry::cellOf(int64_t id) const {
    if (id < 1 || id > cellCount()) fail(E_INVALIDARG, "The raster has no cell " + std::to_string(id) + ".");
    return {static_cast<int32_t>((id - 1) % columns), static_cast<int32_t>((id - 1) / columns)};
}

}  // namespace vexa
