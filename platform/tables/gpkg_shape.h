// The geometry format of GeoPackages: a header with the extent, then well-known binary.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/tables/value.h"

namespace vexa {

// Gives null for a shape without a kind. Lines and polygons become multipart geometries, unless `ofOnePart` is set and
// they have one part.
Value packShape(const Shape& shape, int32_t reference, bool ofOnePart = false);
Shape unpackShape(std::span<const uint8_t> bytes);  // an empty shape for no bytes; raises E_FAIL for damaged ones
Box2 packedExtent(std::span<const uint8_t> bytes);  // reads the header only, if it has the extent

}  // namespace vexa
