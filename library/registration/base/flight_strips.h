// Divides a flight into straight strips, by the places where its images were taken, in order.
#pragma once

#include "platform/geometry/shape.h"

#include <cmath>
#include <numbers>

namespace vexa {

struct StripPlace {
    int32_t strip = 0;     // from 1; 0: in no strip, between two turns
    double heading = NAN;  // radians, counterclockwise from the x axis; NaN when the camera never moved
};

// Raises E_FAIL for fewer than two places.
std::vector<StripPlace> flightStrips(std::span<const Coord> places);

// The angle between two headings, from 0 to pi. It is pi when a heading isn't known.
inline double angleBetween(double a, double b) {
    const double angle = std::fabs(std::remainder(b - a, 2 * std::numbers::pi));
    return std::isnan(angle) ? std::numbers::pi : angle;
}
// The result is from -180 to 180.
inline double degreesOf(double radians) { return std::remainder(radians * 180 / std::numbers::pi, 360); }

}  // namespace vexa
