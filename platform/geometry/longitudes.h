// Handles the wrap-around of longitudes: areas that cross the date line or contain a pole.
#pragma once

#include "platform/geometry/shape.h"

namespace vexa {

// The equivalent longitude between `left` and `left` + 360.
double wrappedLongitude(double longitude, double left = -180);
// The equivalent longitude that is closest to another.
double longitudeNear(double longitude, double other);

// Removes jumps of 360 degrees along a densely sampled line: 179, -179 becomes 179, 181.
void unwrapLongitudes(std::span<Coord> line);

// Moves a shape with unwrapped longitudes into the range from `left` to `left` + 360. A polygon is cut where it goes
// beyond the range. A box is only moved, so it keeps its width and may go beyond the range.
Shape folded(const Shape& shape, double left);
void wrapLongitudes(std::span<Coord> points, double left);  // for independent points
Box2 folded(const Box2& box, double left);

}  // namespace vexa
