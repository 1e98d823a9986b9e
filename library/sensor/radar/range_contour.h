// All places that an antenna sees at one range, and coming closer or going away at one rate, lie on a circle in space. The
// ground is met where the circle has its height.
#pragma once

#include "sensor/radar/orbit.h"

#include <optional>

namespace vexa {

struct RangeContour {
    Geocentric position, velocity;  // of the antenna
    double range, rate;             // in metres, and how many more each second
    bool looksRight = true;         // of its flight
};

// None where the circle doesn't reach this height above the ellipsoid.
std::optional<Geodetic> groundOnContour(const RangeContour& contour, double height);

}  // namespace vexa
