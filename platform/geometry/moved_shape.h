// A shape through any transformation of its points: a projection, or the transform of a raster.
#pragma once

#include "platform/geometry/shape.h"

#include <functional>

namespace vexa {

// Heights are null when the shape has none. Not-a-number is what can't be transformed.
using PointMove = std::function<void(std::span<Coord> points, double* z)>;

// Lines and points keep their points one for one. The edges of polygons get the points that they need to stay where
// they were, and what can't be transformed is left out of them. `toLongitudes` says that x comes out as degrees that go
// round.
Shape moved(const Shape& shape, const PointMove& move, bool toLongitudes = false);

}  // namespace vexa
