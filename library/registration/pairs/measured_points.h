// Where a point lies that somebody measured on the ground.
#pragma once

#include <vexa/image_points.h>

#include "registration/base/catalog_images.h"

namespace vexa {

// Heights have no unit of their own on their way between maps: they stay as the sensors of the images count them, whatever the
// catalog's map counts in. These are the metres of that unit.
double heightUnitOf(const CatalogImages& images);

// In this map, with heights in such a unit; not-a-number without a place, and noHeight where its height isn't known. Places
// without a reference are degrees; raises E_INVALIDARG for one that lies nowhere on the map.
WKSPointZ measuredGround(IGCPSet* point, const SpatialReference& map, double heightUnit);

}  // namespace vexa
