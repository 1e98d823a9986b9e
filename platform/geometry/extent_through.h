// The extent of an image in the map, computed through any geodata transform.
#pragma once

#include <vexa/xform.h>

#include "platform/geometry/objects.h"

namespace vexa {

// The elementary steps of a transform in the order from image to map: nested chains are flattened, and approximations
// are replaced by what they approximate.
std::vector<Ref<IGeodataXform>> stepsOf(IGeodataXform& transform);

// The reference of the transform's result. Steps without a reference keep that of the step before. Null when no step
// has one.
Ref<ISpatialReference> lastReferenceOf(IGeodataXform& transform);

// The bounding box of the transformed area. Consecutive planar steps are applied to a grid of points together: a
// bounding box after each step would grow with every rotation.
Box2 extentThrough(IGeodataXform& transform, const Box2& area);

}  // namespace vexa
