// Parts a flight into straight strips by where its images were taken, in their order.
#pragma once

#include "platform/geometry/shape.h"

#include <cmath>
#include <numbers>

namespace vexa {

struct StripPlace {
    int32_t strip = 0;     // from 1; 0: between two turns, and in no strip
    double heading = NAN;  // in radians from the x axis against the clock; not-a-number where the camera never moved
};

// Raises E_FAIL for fewer than two places.
std::vector<StripPlace> flightStrips(std::span<const Coord> places);

// Between two headings: 0 to pi, which is also what one that isn't known gives.
inline double angleBetween(double a, double b) {
    const double angle = std::fabs(std::remainder(b - a, 2 * std::numbers::pi));
    return std::isnan(angle) ? std::numbers::pi : angle;
}
inline double degreesOf(double radians) {  // -180 to 180
    return std::remainder(radians * 180 / std::numbers::pi, 360);
}

}  // namespace vexa
