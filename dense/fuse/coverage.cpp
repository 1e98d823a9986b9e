/*
 * Counts the points of each cloud in coarse squares of cells, then turns the counts into numbers
 * of clouds for each square. All points must be added before finish is called, and it may run only
 * once. It replaces the raw counts by sums over a square and its neighbours, which the queries
 * then rely on.
 */
#include "dense/fuse/coverage.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Plain division would put -1 / 8 into part 0; the remainder of -1 takes it down to part -1.
int64_t quotient(int64_t number, int64_t divisor) {  // rounded down, also below 0
    return number / divisor - (number % divisor < 0);
}

}  // namespace

Coverage::Coverage(const CellWindow& window, size_t clouds)
    : window_(window),
      left_(quotient(window.column, width)),
      bottom_(quotient(window.row, width)),
      columns_(quotient(window.column + window.columns - 1, width) - left_ + 1),
      rows_(quotient(window.row + window.rows - 1, width) - bottom_ + 1),
      counts_(clouds, std::vector<uint16_t>(static_cast<size_t>(columns_ * rows_))),
      covering_(static_cast<size_t>(columns_ * rows_)),
      touching_(covering_),
      looking_(covering_) {}

size_t Coverage::partOf(size_t cell) const {
    const auto index = static_cast<int64_t>(cell);
    const int64_t column = quotient(window_.column + index % window_.columns, width) - left_,
                  row = quotient(window_.row + index / window_.columns, width) - bottom_;
    return static_cast<size_t>(row * columns_ + column);
}

void Coverage::add(size_t cell, size_t cloud) {
    uint16_t& count = counts_[cloud][partOf(cell)];
    // With at most 64 from each part, a sum over nine stays within 576, and one dense part can't
    // reach half, 288, by itself.
    count = std::min<uint16_t>(count + 1, width * width);  // clouds may be denser than the cells
}

void Coverage::finish(std::span<const Shape> outlines) {
    for (size_t cloud = 0; cloud < counts_.size(); ++cloud) {
        std::vector<uint16_t>& counts = counts_[cloud];
        // Kept apart, as the raw counts are still needed for the parts that follow.
        std::vector<uint16_t> around(counts.size());
        for (int64_t row = 0; row < rows_; ++row)
            for (int64_t column = 0; column < columns_; ++column)
                for (int64_t y = std::max<int64_t>(row - 1, 0); y <= std::min(row + 1, rows_ - 1); ++y)
                    for (int64_t x = std::max<int64_t>(column - 1, 0); x <= std::min(column + 1, columns_ - 1); ++x)
                        around[static_cast<size_t>(row * columns_ + column)] +=
                            counts[static_cast<size_t>(y * columns_ + x)];
        counts = std::move(around);
        for (size_t part = 0; part < counts.size(); ++part) {
            // A sum of 288 makes a cloud cover the part, and 28 is enough to touch it.
            covering_[part] += counts[part] >= half;
            touching_[part] += counts[part] >= half / 10;
            const auto index = static_cast<int64_t>(part);
            const Coord middle{(static_cast<double>(left_ + index % columns_) + 0.5) * width,
                               (static_cast<double>(bottom_ + index / columns_) + 0.5) * width};
            looking_[part] += counts[part] > 0 || containsPoint(outlines[cloud], middle);
        }
    }
}

}  // namespace vexa
