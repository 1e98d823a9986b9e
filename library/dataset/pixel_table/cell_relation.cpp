/*
 * Clears the marks of cells whose rectangles don't stand in the requested relation to an area. The
 * constructor narrows the search to `window_`, the cells that can fit, and sets `fillsWindow_` if
 * all of them do. `unmark` clears what lies outside that window; unless it is filled, `settle`
 * halves the rest until a block can be decided as a whole or is a single cell.
 */
#include "dataset/pixel_table/cell_relation.h"

#include <algorithm>

namespace vexa {

// Marks lie row by row for the window `of`, while `part` is given in cells of the grid. If `of`
// starts at column 10, row 5 and has 4 columns, column 12 of row 6 is marks[6].
struct CellRelation::Marks {
    uint8_t* marks;
    CellWindow of;
    void clear(const CellWindow& part) const {
        for (int64_t row = part.row; row < part.row + part.rows; ++row)
            std::fill_n(marks + (row - of.row) * of.columns + part.column - of.column, part.columns, uint8_t{0});
    }
};

CellRelation::CellRelation(const Query& query, const GridGeometry& grid) : query_(query), grid_(grid) {
    const Shape& area = *query_.area;
    const Box2 extent = extentOf(area);
    const CellWindow fullWindow{0, 0, grid.columns, grid.rows};
    window_ = grid.window(extent);
    // A point or a vertical line on the border between two cells belongs to the right or lower one.
    window_.columns = std::max<int64_t>(window_.columns, 1);
    window_.rows = std::max<int64_t>(window_.rows, 1);

    const bool isRectangle = area.kind == ShapeKind::polygon && area.points == polygonOf(extent).points;
    fillsWindow_ =
        query_.matrix.empty() && (query_.extentsOnly || (isRectangle && query_.relation == Relation::intersects));
    if (!query_.matrix.empty()) {
        // A sample box surely apart from the area: for x from 0 to 10 it spans 21 to 22. If the
        // matrix accepts it, cells anywhere in the raster can fit.
        const Box2 far{extent.xMax + extent.width() + 1, extent.yMin, extent.xMax + extent.width() + 2,
                       extent.yMin + 1};
        apartFits_ = isRelated(area, query_.matrix, polygonOf(far));
    }
    if (apartFits_) window_ = fullWindow;
    else if (!query_.matrix.empty() || query_.relation == Relation::touches)  // cells that touch it from outside
        window_ = {window_.column - 1, window_.row - 1, window_.columns + 2, window_.rows + 2};
    // Comes after the widening, which can reach beyond the raster.
    window_ = window_.intersection(fullWindow);
    // `area_` stays unset here, so `unmark` must not call `settle` when `fillsWindow_` is set.
    if (fillsWindow_) return;
    area_.emplace(area);
    // An area that covers the whole raster counts as overlapping it, although no cell reaches beyond the area.
    fillsWindow_ = query_.matrix.empty() && query_.relation == Relation::overlaps &&
                   area_->isRelated(Relation::contains, polygonOf(grid.extent()));
}

void CellRelation::unmark(const CellWindow& window, uint8_t* marks) const {
    const CellWindow touchedWindow = window.intersection(window_);
    for (int64_t row = 0; row < window.rows; ++row) {  // clears the marks outside of `touchedWindow`
        const bool crosses = !touchedWindow.isEmpty() && row >= touchedWindow.row - window.row &&
                             row < touchedWindow.row - window.row + touchedWindow.rows;
        // In a row that isn't crossed, both are the full width and the first fill clears it all.
        // For a window from column 10 and touched columns 12 to 14, they are 2 and 5.
        const int64_t first = crosses ? touchedWindow.column - window.column : window.columns,
                      end = crosses ? first + touchedWindow.columns : window.columns;
        std::fill_n(marks + row * window.columns, first, uint8_t{0});
        std::fill_n(marks + row * window.columns + end, window.columns - end, uint8_t{0});
    }
    if (fillsWindow_ || touchedWindow.isEmpty()) return;
    const std::lock_guard lock(mutex_);
    settle(touchedWindow, {marks, window});
}

void CellRelation::settle(const CellWindow& part, const Marks& marks) const {
    const Shape box = polygonOf(grid_.extentOf(part));
    const bool isCell = part.columns == 1 && part.rows == 1;
    if (!query_.matrix.empty()) {
        // If the matrix accepts shapes that are apart, a block can't be dropped for missing the
        // area.
        if (!apartFits_ && !area_->isRelated(Relation::intersects, box)) return marks.clear(part);
        if (isCell) {
            if (!isRelated(*query_.area, query_.matrix, box)) marks.clear(part);
            return;
        }
    } else {
        if (!area_->isRelated(Relation::intersects, box)) return marks.clear(part);
        const bool isInside = area_->isRelated(Relation::contains, box);
        const bool asksInside = query_.relation == Relation::contains || query_.relation == Relation::intersects;
        if (isInside && asksInside) return;
        // Cells within the area neither touch nor cross nor contain it.
        if (isInside && !isCell) return marks.clear(part);
        // A cell inside the area still gets here, as it may equal the area and so fit other
        // relations.
        if (isCell) {
            if (query_.relation != Relation::intersects &&
                (asksInside || !isRelated(*query_.area, query_.relation, box)))
                marks.clear(part);
            return;
        }
    }
    // Halves the longer side, 5 columns into 2 and 3. A block of several cells thus never yields
    // an empty half, and the recursion ends at single cells.
    CellWindow firstHalf = part, secondHalf = part;
    if (part.columns >= part.rows) {
        firstHalf.columns /= 2;
        secondHalf.column += firstHalf.columns;
        secondHalf.columns -= firstHalf.columns;
    } else {
        firstHalf.rows /= 2;
        secondHalf.row += firstHalf.rows;
        secondHalf.rows -= firstHalf.rows;
    }
    settle(firstHalf, marks);
    settle(secondHalf, marks);
}

}  // namespace vexa
