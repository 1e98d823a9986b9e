// Finds the nearest cell of some kind outside of a depression: a lower cell, a cell of another depression, or a road.
#pragma once

#include "operation/framework/block_grid.h"

#include <functional>
#include <optional>
#include <vector>

namespace vexa {

// The outermost cells of a depression. All squared distances are in widths of a cell.
class Rim {
public:
    // `heightOfCell` is in widths of a cell, too.
    Rim(const Box& box, double heightOfCell)
        : box_(box), rowStretch_(heightOfCell * heightOfCell), rows_(static_cast<size_t>(box.height)) {}
    // Cells must be added row by row, each row from the left.
    void add(int32_t column, int32_t row) { rows_[static_cast<size_t>(row - box_.row)].push_back(column); }
    const Box& box() const { return box_; }
    // Exact where cells are square, so that equally near cells are known as such.
    double squared(int64_t columns, int64_t rows) const {
        return static_cast<double>(columns * columns) + static_cast<double>(rows * rows) * rowStretch_;
    }
    // Squared distance to the nearest cell of the rim; `limit` if it isn't less.
    double distanceTo(int32_t column, int32_t row, double limit) const;
    // Whether the squared distance from any of these cells to the rim is at most `limit`.
    bool isWithin(double limit, const Box& cells) const;

private:
    Box box_;
    double rowStretch_;
    std::vector<std::vector<int32_t>> rows_;
};

struct NearestCell {
    double distance;  // squared
    int32_t column, row;
};

using FoundCell = std::function<void(int32_t column, int32_t row)>;

// Searches the tiles of a raster from near to far until no other tile can contain a nearer cell. `look` reports the
// relevant cells of a tile. Among equally near cells, the first one is returned, row by row.
std::optional<NearestCell> findNearest(const Rim& rim, const BlockGrid& tiles, double farthest,
                                       const std::function<void(int32_t tile, const FoundCell& found)>& look);

}  // namespace vexa
