// Which cells of a raster have to do with an area: what a spatial query asks, put to the rectangle of each cell. Parts
// that lie in the area or apart from it are settled as a whole, so that only its edge costs time.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/tables/table.h"

#include <mutex>

namespace vexa {

class CellRelation {
public:
    // The query has an area, in the coordinates of the grid. For cells "intersects" means that they lie in it with a part
    // of theirs: those that only touch its outermost edges don't count.
    CellRelation(const Query& query, const GridGeometry& grid);

    const CellWindow& window() const { return window_; }  // where such cells can be; it may be empty
    bool isWindow() const { return isWindow_; }           // all of its cells are such

    // Takes the mark off the others. Any number of threads may ask.
    void unmark(const CellWindow& window, uint8_t* marks) const;

private:
    struct Marks;
    void settle(const CellWindow& window, const Marks& marks) const;

    const Query query_;
    const GridGeometry grid_;
    CellWindow window_;
    bool isWindow_ = false, apartFits_ = false;
    std::optional<PreparedShape> area_;
    mutable std::mutex mutex_;  // a prepared shape gets quicker while it is asked
};

}  // namespace vexa
