// The places of points that were measured on the ground.
#pragma once

#include <vexa/image_points.h>

#include "registration/base/catalog_images.h"

namespace vexa {

// The place in this map, with its height in the given unit. NaN without a place, and noHeight when the height isn't
// known. Places without a reference are degrees. Raises E_INVALIDARG for a place that isn't on the map.
WKSPointZ measuredGround(IGCPSet* point, const SpatialReference& map, double heightUnit);

}  // namespace vexa
