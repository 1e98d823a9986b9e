/*
 * Turns polygons into runs of covered cells. `add` cuts the rings into edges and keeps those that
 * cross a row of the part. `nextRun` pairs up the crossings of the current row and calls `nextRow`
 * whenever they are used up. Rows are measured from the centre line of row 0, so each whole number
 * is a centre line. Adding a polygon sends the runs back to the top, so add all polygons before
 * asking for the first run.
 */
#include "platform/raster_core/polygon_rasterizer.h"

#include "platform/com/error.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

namespace vexa {
namespace {

// The ring without not-a-number vertices. Vertices extremely far away are moved closer: this doesn't change any cell
// visibly, and edges to infinite vertices stay computable.
std::vector<Coord> finiteRing(std::span<const Coord> ring, const GridGeometry& grid) {
    std::vector<Coord> corners;
    const auto near = [](double at, double origin, double cell) {
        return std::clamp(at, origin - 1e12 * cell, origin + 1e12 * cell);
    };
    for (const Coord p : ring)
        if (!std::isnan(p.x) && !std::isnan(p.y))
            corners.push_back({near(p.x, grid.left, grid.cellWidth), near(p.y, grid.top, grid.cellHeight)});
    // Closes rings that were given open, and those whose closing vertex was dropped above.
    if (!corners.empty() && corners.front() != corners.back()) corners.push_back(corners.front());
    return corners;
}

}  // namespace

PolygonRasterizer::PolygonRasterizer(const GridGeometry& grid, const CellWindow& part)
    : grid_(grid),
      firstColumn_(static_cast<int32_t>(part.column)),
      firstRow_(static_cast<int32_t>(part.row)),
      endColumn_(static_cast<int32_t>(part.column + part.columns)),
      endRow_(static_cast<int32_t>(part.row + part.rows)) {
    // Written with `!` so that a size that is not a number is refused, too.
    if (!(grid.cellWidth > 0) || !(grid.cellHeight > 0)) fail(E_INVALIDARG, "The size of the cells isn't above 0.");
    restart();
}

void PolygonRasterizer::restart() {
    row_ = firstRow_ - 1;
    nextEdge_ = nextCrossing_ = 0;
    active_.clear();
    crossings_.clear();
}

// An edge crosses the centre lines of the rows between its ends. Where a vertex lies exactly on a centre line, only
// edges that lead down from it cross that line, so that no crossing is counted twice.
void PolygonRasterizer::add(const Shape& polygon) {
    for (size_t part = 0; part < polygon.partCount(); ++part) {
        const std::vector<Coord> ring = finiteRing(polygon.part(part), grid_);
        for (size_t i = 1; i < ring.size(); ++i) {
            Coord upperEnd = ring[i - 1], lowerEnd = ring[i];
            if (upperEnd.y < lowerEnd.y) std::swap(upperEnd, lowerEnd);
            const double start = (grid_.top - upperEnd.y) / grid_.cellHeight - 0.5,
                         end = (grid_.top - lowerEnd.y) / grid_.cellHeight - 0.5;
            // Edges above or below the part are dropped, and the limits below keep `from` and `to`
            // within its rows. With top 10 and cells 1 high, an edge from y 8 to y 1 gives start
            // 1.5 and end 8.5, so it crosses rows 2 to 8.
            if (!(end >= firstRow_) || !(start < endRow_)) continue;
            const double from = std::max(std::ceil(start), static_cast<double>(firstRow_)),
                         to = std::min(std::ceil(end), static_cast<double>(endRow_));
            // Horizontal edges end here too, as `start` equals `end`; the slope would divide by 0.
            if (from >= to) continue;
            const double slope = (lowerEnd.x - upperEnd.x) / (end - start);
            edges_.push_back({upperEnd.x, start, slope, static_cast<int32_t>(from), static_cast<int32_t>(to)});
        }
    }
    isSorted_ = false;
    restart();
}

bool PolygonRasterizer::nextRow() {
    if (!isSorted_) {
        std::sort(edges_.begin(), edges_.end(), [](const Edge& a, const Edge& b) { return a.firstRow < b.firstRow; });
        isSorted_ = true;
    }
    ++row_;
    std::erase_if(active_, [&](const Edge& edge) { return edge.endRow <= row_; });
    // With no active edge, the rows before the next edge are empty and can be skipped.
    if (active_.empty()) {
        if (nextEdge_ == edges_.size()) return false;
        row_ = std::max(row_, edges_[nextEdge_].firstRow);
    }
    for (; nextEdge_ < edges_.size() && edges_[nextEdge_].firstRow == row_; ++nextEdge_)
        active_.push_back(edges_[nextEdge_]);
    crossings_.clear();
    // Rings are closed, so each row has an even number of crossings, and `nextRun` can take them
    // in pairs.
    for (const Edge& edge : active_) crossings_.push_back(edge.xAt(row_));
    std::sort(crossings_.begin(), crossings_.end());
    nextCrossing_ = 0;
    return true;
}

bool PolygonRasterizer::nextRun(Run& run) {
    for (;;) {
        while (nextCrossing_ + 1 < crossings_.size()) {
            const double left = crossings_[nextCrossing_], right = crossings_[nextCrossing_ + 1];
            nextCrossing_ += 2;
            const auto columnAt = [&](double x) {  // the first cell whose centre isn't to the left of x
                const double column = std::ceil((x - grid_.left) / grid_.cellWidth - 0.5);
                return static_cast<int32_t>(
                    std::clamp(column, static_cast<double>(firstColumn_), static_cast<double>(endColumn_)));
            };
            // `end` is excluded. With left 0 and cells 1 wide, x 4.5 gives column 4: a run that
            // ends there stops at column 3, and one that starts there begins with column 4.
            const int32_t first = columnAt(left), end = columnAt(right);
            if (first >= end) continue;
            run = {row_, first, end - 1, left, right};
            return true;
        }
        if (!nextRow()) return false;
    }
}

}  // namespace vexa
