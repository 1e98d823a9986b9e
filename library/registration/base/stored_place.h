// Stores the place of a point as three numbers, and makes a new point of them.
#pragma once

#include "platform/geometry/objects.h"

#include <cmath>

namespace vexa {

// With `always`, a point without a place is stored as zeros instead of nothing.
inline void placeFields(auto& a, Ref<IPoint>& location, bool always) {
    if (!a.reading && !location && !always) return;
    Coord place{0, 0};
    double z = 0;
    if (location) {
        check(location->QueryCoords(&place.x, &place.y));
        check(location->get_Z(&z));
    }
    const bool hasX = a("X", place.x), hasY = a("Y", place.y);
    a("Z", z, {.since = a.text ? 0 : 2});
    if (a.reading && hasX && hasY) location = newPoint(place, z);
}

}  // namespace vexa
