/*
 * Marks the blocks of a grid that hold points, then closes narrow gaps between them and drops
 * small parts. add() marks single blocks. settle() closes the gaps by letting covered blocks grow
 * and shrink again, and tells wide gaps and separate parts from each other by filling connected
 * blocks. contains() and extent() read the same blocks, so before settle() they know only those
 * with points.
 */
#include "registration/surfaces/covered_area.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// `other` is a mark that settle() uses while it works. Outside of it, blocks are either empty or
// covered.
enum Value : uint8_t { empty, covered, other };

// Sets those of the values, `step` apart, that lie at most `reach` from a given one.
void spread(uint8_t* values, int64_t count, int64_t step, int64_t reach, uint8_t value, std::vector<uint8_t>& line) {
    // The result is built in a line of its own, as values set here must not spread again. It
    // starts with the opposite value.
    line.assign(static_cast<size_t>(count), value == covered ? empty : covered);
    int64_t done = 0;
    for (int64_t i = 0; i < count; ++i) {
        if (values[i * step] != value) continue;
        const int64_t end = std::min(i + reach + 1, count);
        // `done` spares filling a place twice: with a reach of 2 and given values at 3 and 5, the
        // first fills 1 to 5, the second just 6 and 7.
        std::fill(line.begin() + std::max(done, i - reach), line.begin() + end, value);
        done = end;
    }
    for (int64_t i = 0; i < count; ++i) values[i * step] = line[static_cast<size_t>(i)];
}

}  // namespace

// A wide gap of 10 and blocks of 0.5 give a reach of 10 blocks. An extent 100 wide then gets 200 +
// 23 = 223 columns, with 11 to spare on either side: covered blocks can grow by the reach and
// still leave an empty rim. `reach_` has to be declared before the members computed from it.
CoveredArea::CoveredArea(const Box2& extent, double blockSize, double wideGap)
    : blockSize_(blockSize),
      reach_(static_cast<int64_t>(wideGap / blockSize / 2)),
      left_(extent.xMin - static_cast<double>(reach_ + 1) * blockSize),
      bottom_(extent.yMin - static_cast<double>(reach_ + 1) * blockSize),
      columns_(static_cast<int64_t>(extent.width() / blockSize) + 2 * reach_ + 3),
      rows_(static_cast<int64_t>(extent.height() / blockSize) + 2 * reach_ + 3),
      blocks_(static_cast<size_t>(columns_ * rows_)) {}

int64_t CoveredArea::blockAt(const Coord& place) const {
    // Rounds down before the test, because a cast would turn -0.5 into column 0. Comparing as
    // floating point keeps huge or NaN coordinates away from the cast.
    const double column = std::floor((place.x - left_) / blockSize_),
                 row = std::floor((place.y - bottom_) / blockSize_);
    const bool isInside =
        column >= 0 && row >= 0 && column < static_cast<double>(columns_) && row < static_cast<double>(rows_);
    return isInside ? static_cast<int64_t>(row) * columns_ + static_cast<int64_t>(column) : -1;
}

void CoveredArea::add(const Coord& point) {
    if (const int64_t block = blockAt(point); block >= 0) blocks_[static_cast<size_t>(block)] = covered;
}

bool CoveredArea::contains(const Coord& place) const {
    const int64_t block = blockAt(place);
    return block >= 0 && blocks_[static_cast<size_t>(block)] == covered;
}

Box2 CoveredArea::extent() const {
    Box2 extent;
    for (int64_t i = 0; i < std::ssize(blocks_); ++i)
        if (blocks_[static_cast<size_t>(i)] == covered)
            for (const int64_t corner : {0, 1})
                extent.add(Coord{left_ + static_cast<double>(i % columns_ + corner) * blockSize_,
                                 bottom_ + static_cast<double>(i / columns_ + corner) * blockSize_});
    return extent;
}

// Covered blocks grow first, then empty ones grow back by as much. With a reach of 10, a gap of 20
// blocks in a row vanishes, while one of 21 keeps its middle block and regains its full width. The
// other order would remove narrow covered parts instead.
void CoveredArea::closeGaps(Blocks& blocks, int64_t reach) const {
    std::vector<uint8_t> line;
    for (const uint8_t value : {covered, empty}) {
        for (int64_t row = 0; row < rows_; ++row)
            spread(&blocks[static_cast<size_t>(row * columns_)], columns_, 1, reach, value, line);
        for (int64_t column = 0; column < columns_; ++column)
            spread(&blocks[static_cast<size_t>(column)], rows_, columns_, reach, value, line);
    }
}

// Spreads over the four direct neighbours; blocks that touch only at a corner don't hang together.
// The new value has to differ from the old one, or blocks would be found again without end.
int64_t CoveredArea::replace(Blocks& blocks, int64_t first, uint8_t value) const {
    const uint8_t old = blocks[static_cast<size_t>(first)];
    int64_t count = 0;
    std::vector<int64_t> found{first};
    const auto take = [&](int64_t block) {
        if (blocks[static_cast<size_t>(block)] != old) return;
        blocks[static_cast<size_t>(block)] = value;
        found.push_back(block);
    };
    blocks[static_cast<size_t>(first)] = value;
    while (!found.empty()) {
        const int64_t block = found.back(), column = block % columns_, row = block / columns_;
        found.pop_back();
        ++count;
        if (column > 0) take(block - 1);
        if (column + 1 < columns_) take(block + 1);
        if (row > 0) take(block - columns_);
        if (row + 1 < rows_) take(block + columns_);
    }
    return count;
}

void CoveredArea::settle() {
    // The copy, closed with the full reach, only tells where wide gaps are. The outline comes from
    // the finer closing of `blocks_`, so a gap found in the copy is marked up to its fine edge.
    Blocks closed = blocks_;
    closeGaps(closed, reach_);
    closeGaps(blocks_, reach_ / 4);
    for (int64_t i = 0; i < std::ssize(blocks_); ++i)  // wide gaps as a whole, and what lies around
        if (blocks_[static_cast<size_t>(i)] == empty && closed[static_cast<size_t>(i)] == empty)
            replace(blocks_, i, other);
    // Gaps that are still empty here have no wide place in them, and become covered.
    for (uint8_t& block : blocks_) block = block == other ? empty : covered;

    struct Part {
        int64_t block, count;
    };
    std::vector<Part> parts;
    int64_t leastCount = 0;
    for (int64_t i = 0; i < std::ssize(blocks_); ++i) {
        if (blocks_[static_cast<size_t>(i)] != covered) continue;
        // Marking the part keeps the loop from counting it again at its next block.
        parts.push_back({i, replace(blocks_, i, other)});
        leastCount = std::max(leastCount, parts.back().count);
    }
    // With a reach of 10 the limit is 400 blocks, a square of 20 by 20. If the largest part has
    // just 250, only parts with fewer than 250 go.
    leastCount = std::min(leastCount, 4 * reach_ * reach_);  // the largest part stays, as a heap may be all there is
    for (const Part& part : parts)
        if (part.count < leastCount) replace(blocks_, part.block, empty);
    std::ranges::replace(blocks_, other, covered);
}

}  // namespace vexa
