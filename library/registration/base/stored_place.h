// The place of a point as a stored field: three numbers, from which a new point is made.
#pragma once

#include "platform/geometry/objects.h"

#include <cmath>

namespace vexa {

// `always`: a point without a place has zeros instead of nothing.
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
