/*
 * Measures squared distances from cells to the rim of a depression, and uses them to search the
 * tiles of a raster for the nearest cell that a callback reports. findNearest holds one limit,
 * which shrinks with each nearer cell; distanceTo gives up once it can't beat the limit it is
 * given, and isWithin tells whether a tile can still matter. Both look up columns by binary
 * search, so each row of the rim must be sorted.
 */
#include "operation/hydrology/depressions/nearest_outside.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vexa {
namespace {

// Counts the steps to the nearest cell of a half-open range: for 3 to 7, 1 gives 2, 8 gives 2 (to
// cell 6), and 5 gives 0.
int64_t distanceOutside(int32_t at, int32_t first, int32_t end) {
    return at < first ? first - at : at >= end ? at - end + 1 : 0;
}

}  // namespace

double Rim::distanceTo(int32_t column, int32_t row, double limit) const {
    if (squared(distanceOutside(column, box_.column, box_.endColumn()), 0) >= limit) return limit;
    const auto look = [&](int64_t y) {
        if (y < box_.row || y >= box_.endRow()) return;
        const std::vector<int32_t>& columns = rows_[static_cast<size_t>(y - box_.row)];
        const auto take = [&](int64_t x) { limit = std::min(limit, squared(x, y - row)); };
        // In a sorted row, just the first column at or after the cell and the one before it can be
        // nearest.
        const auto after = std::ranges::lower_bound(columns, column);
        if (after != columns.end()) take(*after - column);
        if (after != columns.begin()) take(column - after[-1]);
    };
    const int64_t first = distanceOutside(row, box_.row, box_.endRow());
    // Goes outwards from the nearest row of the box. `limit` shrinks inside `look`, so the loop
    // ends once the rows alone are too far away.
    for (int64_t far = first; squared(0, far) < limit && far < first + box_.height; ++far) {
        look(row - far);
        if (far > 0) look(row + far);
    }
    return limit;
}

bool Rim::isWithin(double limit, const Box& cells) const {
    const double rows = std::sqrt(limit / rowStretch_) + 1;
    const auto first = static_cast<int32_t>(std::max<double>(box_.row, cells.row - rows)),
               end = static_cast<int32_t>(std::min<double>(box_.endRow(), cells.endRow() + rows));
    for (int32_t row = first; row < end; ++row) {
        const std::vector<int32_t>& columns = rows_[static_cast<size_t>(row - box_.row)];
        const int32_t rowsAway = distanceOutside(row, cells.row, cells.endRow());
        const auto isNear = [&](int32_t column) {
            return squared(distanceOutside(column, cells.column, cells.endColumn()), rowsAway) <= limit;
        };
        const auto after = std::ranges::lower_bound(columns, cells.column);
        if ((after != columns.end() && isNear(*after)) || (after != columns.begin() && isNear(after[-1]))) return true;
    }
    return false;
}

std::optional<NearestCell> findNearest(const Rim& rim, const BlockGrid& tiles, double farthest,
                                       const std::function<void(int32_t tile, const FoundCell& found)>& look) {
    std::optional<NearestCell> nearestCell;
    const auto justAbove = [](double distance) {
        return std::nextafter(distance, std::numeric_limits<double>::infinity());
    };
    // The comparison in `found` is strict, so the limit starts one step above `farthest` to admit
    // a cell at exactly that distance. The largest double becomes infinity.
    double limit = justAbove(farthest);
    const FoundCell found = [&](int32_t column, int32_t row) {
        // A cell that is earlier in row order may also win with an equal distance, so the result
        // doesn't depend on the order of the visits.
        const bool comesFirst =
            nearestCell && std::pair(row, column) < std::pair(nearestCell->row, nearestCell->column);
        const double most = comesFirst ? justAbove(limit) : limit, distance = rim.distanceTo(column, row, most);
        if (distance < most) {
            nearestCell = {distance, column, row};
            limit = distance;
        }
    };
    const auto visit = [&](int32_t x, int32_t y) {
        if (x < 0 || y < 0 || x >= tiles.columns() || y >= tiles.rows()) return;
        const int32_t tile = y * tiles.columns() + x;
        if (std::isinf(limit) || rim.isWithin(limit, tiles.block(tile))) look(tile, found);
    };
    // Visits the tiles on the rim first, as these soon limit the search; then the others in its box, and those around
    // it, ring by ring.
    const int32_t first = tiles.blockOf(rim.box().column, rim.box().row),
                  last = tiles.blockOf(rim.box().endColumn() - 1, rim.box().endRow() - 1);
    const int32_t left = first % tiles.columns(), top = first / tiles.columns(), right = last % tiles.columns(),
                  bottom = last / tiles.columns();
    for (const bool onRim : {true, false})
        for (int32_t y = top; y <= bottom; ++y)
            for (int32_t x = left; x <= right; ++x)
                if (rim.isWithin(0, tiles.block(y * tiles.columns() + x)) == onRim) visit(x, y);
    for (int32_t ring = 1; ring <= std::max(tiles.columns(), tiles.rows()); ++ring) {
        // With tiles of 64 by 64 cells, ring 1 is at least 1 cell away from the tiles of the box,
        // and ring 2 at least 65.
        const int64_t near = int64_t{ring - 1} * std::min(tiles.blockWidth, tiles.blockHeight) + 1;
        if (std::min(rim.squared(near, 0), rim.squared(0, near)) > limit) break;
        for (int32_t x = left - ring; x <= right + ring; ++x) {
            visit(x, top - ring);
            visit(x, bottom + ring);
        }
        // The corners were visited with the two rows above, so the sides leave them out.
        for (int32_t y = top - ring + 1; y < bottom + ring; ++y) {
            visit(left - ring, y);
            visit(right + ring, y);
        }
    }
    return nearestCell;
}

}  // namespace vexa
