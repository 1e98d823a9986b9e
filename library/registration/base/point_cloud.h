// Finds the gross errors among adjusted points on the ground before a surface is made of them: points beyond the thin
// tails of the cloud, and lonely ones beside or above it.
#pragma once

#include <vexa/geometry.h>

#include <span>
#include <vector>

namespace vexa {

// Returns a mark for each point, 1 for those that lie too far off. Places are in a map with units of length. Clouds of
// 80 points or less have no shape to judge by, and no point is marked.
std::vector<char> farOffPoints(std::span<const WKSPointZ> points);

}  // namespace vexa
