#include "operation/hydrology/depressions/nearest_outside.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vexa {
namespace {

int64_t distanceOutside(int32_t at, int32_t first, int32_t end) {
    return at < first ? first - at : at >= end ? at - end + 1 : 0;
}
// Squared distance from the nearest cell of the rim's box to that of another box.
double squaredDistance(const Rim& rim, const Box& box) {
    const Box& own = rim.box();
    return rim.squared(std::max({0, box.column - own.endColumn() + 1, own.column - box.endColumn() + 1}),
                       std::max({0, box.row - own.endRow() + 1, own.row - box.endRow() + 1}));
}

}  // namespace

double Rim::distanceTo(int32_t column, int32_t row, double limit) const {
    if (squared(distanceOutside(column, box_.column, box_.endColumn()), 0) >= limit) return limit;
    const auto look = [&](int64_t y) {
        if (y < box_.row || y >= box_.endRow()) return;
        const std::vector<int32_t>& columns = rows_[static_cast<size_t>(y - box_.row)];
        const auto take = [&](int64_t x) { limit = std::min(limit, squared(x, y - row)); };
        const auto after = std::ranges::lower_bound(columns, column);
        if (after != columns.end()) take(*after - column);
        if (after != columns.begin()) take(column - after[-1]);
    };
    const int64_t first = distanceOutside(row, box_.row, box_.endRow());
    for (int64_t far = first; squared(0, far) < limit && far < first + box_.height; ++far) {
        look(row - far);
        if (far > 0) look(row + far);
    }
    return limit;
}

std::optional<NearestCell> findNearest(const Rim& rim, const BlockGrid& tiles, double farthest,
                                       const std::function<void(int32_t tile, const FoundCell& found)>& look) {
    std::optional<NearestCell> nearestCell;
    const auto justAbove = [](double distance) {
        return std::nextafter(distance, std::numeric_limits<double>::infinity());
    };
    double limit = justAbove(farthest);
    const FoundCell found = [&](int32_t column, int32_t row) {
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
        if (squaredDistance(rim, tiles.block(tile)) <= limit) look(tile, found);
    };
    // Visits the tiles that the depression touches, then the tiles around them, ring by ring.
    const int32_t first = tiles.blockOf(rim.box().column, rim.box().row),
                  last = tiles.blockOf(rim.box().endColumn() - 1, rim.box().endRow() - 1);
    const int32_t left = first % tiles.columns(), top = first / tiles.columns(), right = last % tiles.columns(),
                  bottom = last / tiles.columns();
    for (int32_t y = top; y <= bottom; ++y)
        for (int32_t x = left; x <= right; ++x) visit(x, y);
    for (int32_t ring = 1; ring <= std::max(tiles.columns(), tiles.rows()); ++ring) {
        const int64_t near = int64_t{ring - 1} * std::min(tiles.blockWidth, tiles.blockHeight) + 1;
        if (std::min(rim.squared(near, 0), rim.squared(0, near)) > limit) break;
        for (int32_t x = left - ring; x <= right + ring; ++x) {
            visit(x, top - ring);
            visit(x, bottom + ring);
        }
        for (int32_t y = top - ring + 1; y < bottom + ring; ++y) {
            visit(left - ring, y);
            visit(right + ring, y);
        }
    }
    return nearestCell;
}

}  // namespace vexa
