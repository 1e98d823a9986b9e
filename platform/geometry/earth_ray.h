// Rays that meet the earth.
#pragma once

#include "platform/geometry/geodesy.h"

#include <optional>

namespace vexa {

// Longitude and latitude where a ray first meets the ellipsoid raised by a height; none where it passes the earth.
std::optional<Coord> groundOf(const Geocentric& from, const Geocentric& ray, double height);

}  // namespace vexa
