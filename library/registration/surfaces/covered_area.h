// The area that the points of photos cover, in blocks. Photos show no heights of water, and few behind houses and in trees.
// Narrow gaps can be interpolated, but nobody knows the heights in wide ones.
//
//     CoveredArea area(extent, 2 * cellSize, 10);
//     for (const WKSPointZ& p : points) area.add({p.x, p.y});
//     area.settle();
//     if (area.contains(place)) ...
#pragma once

#include "platform/geometry/shape.h"

#include <cstdint>
#include <vector>

namespace vexa {

class CoveredArea {
public:
    CoveredArea(const Box2& extent, double blockSize, double wideGap);

    void add(const Coord& point);  // inside the extent
    // Also covers gaps in which no square as wide as a wide gap fits. Of others, and on the edge, it only covers parts a
    // quarter as wide.
    // Parts with less than the area of such a square are removed: far from all others, points are mostly wrong.
    void settle();

    bool contains(const Coord& place) const;
    Box2 extent() const;

private:
    using Blocks = std::vector<uint8_t>;
    int64_t blockAt(const Coord& place) const;  // -1 for places far outside
    void closeGaps(Blocks& blocks, int64_t reach) const;
    // Changes the value of a block, and of all that hang together with it. Returns their number.
    int64_t replace(Blocks& blocks, int64_t first, uint8_t value) const;

    const double blockSize_;
    const int64_t reach_;  // half of a wide gap, in blocks; more of them lie around the extent
    const double left_, bottom_;
    const int64_t columns_, rows_;
    Blocks blocks_;
};

}  // namespace vexa
