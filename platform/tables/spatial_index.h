// Puts many extents into a spatial index at once. An index that is still empty gets its tree in one piece, which takes
// a tenth of the time that SQLite needs for one after the other, and finds faster.
#pragma once

#include "platform/geometry/shape.h"

#include <string>

namespace vexa {

class Connection;

// As the index keeps them: numbers are rounded outwards.
struct IndexEntry {
    IndexEntry(int64_t id, const Box2& box);
    int64_t id;
    float xMin, xMax, yMin, yMax;
};

void addToIndex(Connection& base, const std::string& index, const std::vector<IndexEntry>& entries);

}  // namespace vexa
