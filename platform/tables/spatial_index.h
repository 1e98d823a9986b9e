// Adds many extents to a spatial index at once. If it holds few others, the whole tree is built anew, which takes a tenth
// of the time of single insertions and gives faster queries.
#pragma once

#include "platform/geometry/shape.h"

#include <string>

namespace vexa {

class Connection;

// An extent with 32-bit coordinates as the index stores it, rounded outwards.
struct IndexEntry {
    IndexEntry(int64_t id, const Box2& box);
    int64_t id;
    float xMin, xMax, yMin, yMax;
};

void addToIndex(Connection& base, const std::string& index, const std::vector<IndexEntry>& entries);
void clearIndex(Connection& base, const std::string& index);

}  // namespace vexa
