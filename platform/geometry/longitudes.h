// Longitudes go round: what lies across the end of a turn, or around a pole, has to be put together before it is an
// area again.
#pragma once

#include "platform/geometry/shape.h"

namespace vexa {

// A longitude in the turn that begins at `left`.
double wrappedLongitude(double longitude, double left = -180);

// The longitudes of a dense line, each on the side of the last one: 179, 181 instead of 179, -179.
void unwrapLongitudes(std::span<Coord> line);

// What has unwrapped longitudes as it lies in the turn that begins at `left`. A polygon is cut where it goes beyond; a
// box is only moved, so that it keeps its width and may go beyond the turn's end.
Shape folded(const Shape& shape, double left);
void wrapLongitudes(std::span<Coord> points, double left);  // of points that have nothing to do with each other
Box2 folded(const Box2& box, double left);

}  // namespace vexa
