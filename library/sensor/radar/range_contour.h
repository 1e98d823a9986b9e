// All places with the same range and range rate from an antenna lie on a circle in space (the R/Rdot contour). The
// place on the ground is where the circle has the height of the ground.
#pragma once

#include "sensor/radar/orbit.h"

#include <optional>

namespace vexa {

struct RangeContour {
    Geocentric position, velocity;  // of the antenna
    double range, rate;             // in metres, and its change in metres a second
    bool looksRight = true;         // to the right of the flight direction
};

// Empty where the circle doesn't reach `height`, which is above the ellipsoid.
std::optional<Geodetic> groundOnContour(const RangeContour& contour, double height);

}  // namespace vexa
