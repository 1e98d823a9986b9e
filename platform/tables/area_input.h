// What stands for an area wherever one is asked for: a geometry, or the path of polygons, which count as one: "fields.shp",
// "places.gpkg" with the first of its tables that has any, "places.gpkg/Fields".
#pragma once

#include <vexa/geometry.h>
#include <vexa/ref.h>

#include "platform/com/variant.h"

namespace vexa {

Ref<IGeometry> areaBehind(const Variant& input);  // null for an empty value

}  // namespace vexa
