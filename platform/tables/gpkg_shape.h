// Shapes as a GeoPackage keeps them: a head with the extent, then well-known binary.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/tables/value.h"

namespace vexa {

// Nothing for a shape of no kind. Lines and polygons are kept as several parts, unless there is one and `ofOnePart` is asked for.
Value packShape(const Shape& shape, int32_t reference, bool ofOnePart = false);
Shape unpackShape(std::span<const uint8_t> bytes);  // no bytes: no shape; raises E_FAIL for what is damaged
Box2 packedExtent(std::span<const uint8_t> bytes);  // from the head where it tells, without reading the shape

}  // namespace vexa
