// Rays that meet the earth.
#pragma once

#include "platform/geometry/geodesy.h"

#include <optional>

namespace vexa {

// How far away the ellipsoid raised by a height is, in lengths of the ray; not-a-number where it passes the earth.
double distanceToEarth(const Geocentric& from, const Geocentric& ray, double height);

// Longitude and latitude where a ray first meets it.
std::optional<Coord> groundOf(const Geocentric& from, const Geocentric& ray, double height);

}  // namespace vexa
