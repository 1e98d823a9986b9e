// Finds the cells of a raster that match a spatial query; the query is asked of the rectangle of each cell. Blocks of
// cells that lie wholly inside or outside of the area are decided at once, so that only its edge costs time.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/tables/table.h"

#include <mutex>

namespace vexa {

class CellRelation {
public:
    // The query has an area, in the coordinates of the grid. A cell "intersects" the area if a part of the cell lies
    // inside; touching the outer edge isn't enough.
    CellRelation(const Query& query, const GridGeometry& grid);

    const CellWindow& window() const { return window_; }  // all matching cells lie in it; may be empty
    bool fillsWindow() const { return fillsWindow_; }     // every cell of the window matches

    // Clears the marks of cells that don't match. Any number of threads may call it.
    void unmark(const CellWindow& window, uint8_t* marks) const;

private:
    struct Marks;
    void settle(const CellWindow& window, const Marks& marks) const;

    const Query query_;
    const GridGeometry grid_;
    CellWindow window_;
    bool fillsWindow_ = false, apartFits_ = false;
    std::optional<PreparedShape> area_;
    mutable std::mutex mutex_;  // a prepared shape builds its index while it is used
};

}  // namespace vexa
