// Finds the UTM zone of a place, for calculations that need metres where only degrees are known.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/geometry/spatial_reference.h"

#include <algorithm>
#include <cmath>

namespace vexa {

// The UTM reference for a longitude and latitude, with ellipsoidal heights.
inline SpatialReference utmAt(Coord place) {
    const double turn = place.x + 180 - 360 * std::floor((place.x + 180) / 360);
    return SpatialReference::fromCode((place.y < 0 ? 32700 : 32600) + std::min(static_cast<int>(turn / 6), 59) + 1,
                                      SpatialReference::ellipsoidalHeights);
}

}  // namespace vexa
