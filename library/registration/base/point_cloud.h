// Finds the gross errors among adjusted points on the ground before a surface is made of them: points beyond thin tails of the
// cloud, and lonely ones beside or above it.
#pragma once

#include <vexa/geometry.h>

#include <span>
#include <vector>

namespace vexa {

// One mark a point, 1 for those that lie too far off; places count in a map of lengths. Clouds of 80 points and less have no
// shape that could tell: nothing is marked.
std::vector<char> farOffPoints(std::span<const WKSPointZ> points);

}  // namespace vexa
