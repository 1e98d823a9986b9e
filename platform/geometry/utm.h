// Finds the UTM zone of a place, for calculations that need metres where only degrees are known.
#pragma once

#include "platform/geometry/longitudes.h"
#include "platform/geometry/spatial_reference.h"

#include <algorithm>
#include <cmath>

namespace vexa {

// The UTM reference for a longitude and latitude, with ellipsoidal heights.
inline SpatialReference utmAt(Coord place) {
    const double east = wrappedLongitude(place.x) + 180;
    return SpatialReference::fromCode((place.y < 0 ? 32700 : 32600) + std::min(static_cast<int>(east / 6), 59) + 1,
                                      SpatialReference::ellipsoidalHeights);
}

}  // namespace vexa
