// What an image covers in the map, behind a transform of any maker.
#pragma once

#include <vexa/xform.h>

#include "platform/geometry/objects.h"

namespace vexa {

// Those of a chain, the first on the way to the map first, whatever stands around or among them.
std::vector<Ref<IGeodataXform>> stepsOf(IGeodataXform& way);

// In which the way ends: a step that doesn't tell stays in the reference that it comes from. Null where none tells.
Ref<ISpatialReference> lastReferenceOf(IGeodataXform& way);

// The box around it. All that bends and turns a plane is gone through at once: boxes around boxes would grow with every turn.
Box2 extentThrough(IGeodataXform& way, const Box2& area);

}  // namespace vexa
