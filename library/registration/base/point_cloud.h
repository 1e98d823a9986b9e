// Finds the gross errors among adjusted points on the ground before a surface is made of them.
#pragma once

#include <vexa/geometry.h>

#include <array>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

namespace vexa {

// Whether a point has a place that can be on the ground. Engines have heights of their own for points without one.
inline bool isOnGround(const WKSPointZ& place) {
    return std::fabs(place.z) < 20000 && std::isfinite(place.x + place.y);
}

// The nearest other points around each point, in plan. There must be more points than that.
using PointsAround = std::array<uint32_t, 16>;
std::vector<PointsAround> pointsAroundEach(std::span<const WKSPointZ> points);

// Returns a mark for each point, 1 for those that lie far off: eight times as far from others as points there
// usually are. Places are in a map with units of length. Points that aren't on the ground are marked as well. A handful
// of points has nothing to judge by, and none is marked.
std::vector<char> farOffPoints(std::span<const WKSPointZ> points);

}  // namespace vexa
