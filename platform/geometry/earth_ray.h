// Intersects rays with the ellipsoid.
#pragma once

#include "platform/geometry/geodesy.h"

#include <optional>

namespace vexa {

// The distance along the ray to the ellipsoid raised by `height`, as a multiple of the ray's length; not-a-number when
// the ray misses the earth. `fromBelow`: a ray that starts below this height meets it if it rises.
double distanceToEarth(const Geocentric& start, const Geocentric& ray, double height, bool fromBelow = false);

// Longitude and latitude of the point where the ray first meets the raised ellipsoid.
std::optional<Coord> groundOf(const Geocentric& from, const Geocentric& ray, double height, bool fromBelow = false);

}  // namespace vexa
