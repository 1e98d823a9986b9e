// Shapes as plain JSON. The text doesn't name the kind of shape, so the reader says which one it expects.
//
//     point       {"x": 1, "y": 2, "z": 3}
//     multipoint  {"points": [[1, 2], [3, 4, 5]]}
//     line        {"paths": [[[1, 2], [3, 4]], ...]}
//     polygon     {"rings": [[[0, 0], [0, 1], [1, 1], [0, 0]], ...]}
//     rectangle   {"xmin": 0, "ymin": 0, "xmax": 1, "ymax": 1}    also read where a polygon is expected
//
// Missing heights are null.
#pragma once

#include "platform/core/json.h"
#include "platform/geometry/shape.h"

namespace vexa {

Json toPlainJson(const Shape& shape);
Json toPlainJson(const Box2& box);
Shape shapeFromPlainJson(const Json& json, ShapeKind kind);  // raises E_INVALIDARG when the JSON isn't of that kind
Box2 boxFromPlainJson(const Json& json);

}  // namespace vexa
