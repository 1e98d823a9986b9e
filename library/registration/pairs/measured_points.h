// Where a point lies that somebody measured on the ground.
#pragma once

#include <vexa/image_points.h>

#include "platform/geometry/objects.h"

namespace vexa {

// In this map; not-a-number without a place, and noHeight where its height isn't known. Places without a reference are degrees;
// raises E_INVALIDARG for one that lies nowhere on the map.
WKSPointZ measuredGround(IGCPSet* point, const SpatialReference& map);

}  // namespace vexa
