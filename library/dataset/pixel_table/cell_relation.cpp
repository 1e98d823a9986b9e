#include "dataset/pixel_table/cell_relation.h"

#include <algorithm>

namespace vexa {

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
    const CellWindow whole{0, 0, grid.columns, grid.rows};
    window_ = grid.window(extent);
    // A point or a vertical line on the border between two cells belongs to the right or lower one.
    window_.columns = std::max<int64_t>(window_.columns, 1);
    window_.rows = std::max<int64_t>(window_.rows, 1);

    const bool isRectangle = area.kind == ShapeKind::polygon && area.points == polygonOf(extent).points;
    fillsWindow_ =
        query_.matrix.empty() && (query_.extentsOnly || (isRectangle && query_.relation == Relation::intersects));
    if (!query_.matrix.empty()) {
        const Box2 far{extent.xMax + extent.width() + 1, extent.yMin, extent.xMax + extent.width() + 2,
                       extent.yMin + 1};
        apartFits_ = related(area, query_.matrix, polygonOf(far));
    }
    if (apartFits_) window_ = whole;
    else if (!query_.matrix.empty() || query_.relation == Relation::touches)  // cells that touch it from outside
        window_ = {window_.column - 1, window_.row - 1, window_.columns + 2, window_.rows + 2};
    window_ = window_.common(whole);
    if (fillsWindow_) return;
    area_.emplace(area);
    // An area that covers the whole raster counts as overlapping it, although no cell reaches beyond the area.
    fillsWindow_ = query_.matrix.empty() && query_.relation == Relation::overlaps &&
                   area_->related(Relation::contains, polygonOf(grid.extent()));
}

void CellRelation::unmark(const CellWindow& window, uint8_t* marks) const {
    const CellWindow inside = window.common(window_);
    for (int64_t row = 0; row < window.rows; ++row) {  // clears the marks outside of `inside`
        const bool crosses =
            !inside.isEmpty() && row >= inside.row - window.row && row < inside.row - window.row + inside.rows;
        const int64_t first = crosses ? inside.column - window.column : window.columns,
                      end = crosses ? first + inside.columns : window.columns;
        std::fill_n(marks + row * window.columns, first, uint8_t{0});
        std::fill_n(marks + row * window.columns + end, window.columns - end, uint8_t{0});
    }
    if (fillsWindow_ || inside.isEmpty()) return;
    const std::lock_guard lock(mutex_);
    settle(inside, {marks, window});
}

void CellRelation::settle(const CellWindow& part, const Marks& marks) const {
    const Shape box = polygonOf(grid_.extentOf(part));
    const bool isCell = part.columns == 1 && part.rows == 1;
    if (!query_.matrix.empty()) {
        if (!apartFits_ && !area_->related(Relation::intersects, box)) return marks.clear(part);
        if (isCell) {
            if (!related(*query_.area, query_.matrix, box)) marks.clear(part);
            return;
        }
    } else {
        if (!area_->related(Relation::intersects, box)) return marks.clear(part);
        const bool isInside = area_->related(Relation::contains, box);
        const bool asksInside = query_.relation == Relation::contains || query_.relation == Relation::intersects;
        if (isInside && asksInside) return;
        // Cells within the area neither touch nor cross nor contain it.
        if (isInside && !isCell) return marks.clear(part);
        if (isCell) {
            if (query_.relation != Relation::intersects && (asksInside || !related(*query_.area, query_.relation, box)))
                marks.clear(part);
            return;
        }
    }
    CellWindow one = part, other = part;
    if (part.columns >= part.rows) {
        one.columns /= 2;
        other.column += one.columns;
        other.columns -= one.columns;
    } else {
        one.rows /= 2;
        other.row += one.rows;
        other.rows -= one.rows;
    }
    settle(one, marks);
    settle(other, marks);
}

}  // namespace vexa
