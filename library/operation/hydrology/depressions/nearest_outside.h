// Finds the nearest cell of some kind outside of a depression: a lower cell, a cell of another depression, or a road.
#pragma once

#include "operation/framework/block_grid.h"

#include <functional>
#include <optional>
#include <vector>

namespace vexa {

// The outermost cells of a depression.
class Rim {
public:
    explicit Rim(const Box& box) : box_(box), rows_(static_cast<size_t>(box.height)) {}
    // Cells must be added row by row, each row from the left.
    void add(int32_t column, int32_t row) { rows_[static_cast<size_t>(row - box_.row)].push_back(column); }
    const Box& box() const { return box_; }
    // Squared distance in cells to the nearest cell of the rim; `limit` if it isn't less.
    int64_t distanceTo(int32_t column, int32_t row, int64_t limit) const;

private:
    Box box_;
    std::vector<std::vector<int32_t>> rows_;
};

struct NearestCell {
    int64_t distance;  // squared, in cells
    int32_t column, row;
};

using FoundCell = std::function<void(int32_t column, int32_t row)>;

// Searches the tiles of a raster from near to far until no other tile can contain a nearer cell. `look` reports the
// relevant cells of a tile. Among equally near cells, the first one is returned, row by row.
std::optional<NearestCell> findNearest(const Rim& rim, const BlockGrid& tiles, int64_t farthest,
                                       const std::function<void(int32_t tile, const FoundCell& found)>& look);

}  // namespace vexa
