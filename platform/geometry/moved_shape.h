// Transforms shapes by any function of points, such as a projection or a raster's transform.
#pragma once

#include "platform/geometry/shape.h"

#include <functional>

namespace vexa {

// Transforms points in place. `z` is null when the shape has no heights. Points that can't be transformed become
// not-a-number.
using PointMove = std::function<void(std::span<Coord> points, double* z)>;

// Lines and points are transformed point by point. Edges of polygons get additional points where the transformed edge
// is curved, and parts that can't be transformed are left out. Set `toLongitudes` when the resulting x is a longitude
// in degrees, which wraps around.
Shape moved(const Shape& shape, const PointMove& move, bool toLongitudes = false);

}  // namespace vexa
