// Reads an area from a parameter: a geometry, or the path of a polygon dataset, whose polygons are merged into one
// area. Paths may be "fields.shp", "places.gpkg" (its first table with polygons) or "places.gpkg/Fields".
#pragma once

#include <vexa/geometry.h>
#include <vexa/ref.h>

#include "platform/com/variant.h"

namespace vexa {

Ref<IGeometry> areaFromInput(const Variant& input);  // null for an empty value

}  // namespace vexa
