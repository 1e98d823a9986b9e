// What an image covers in the map, behind a transform of any maker.
#pragma once

#include <vexa/xform.h>

#include "platform/geometry/objects.h"

namespace vexa {

// The box around it. All that bends and turns a plane is gone through at once: boxes around boxes would grow with every turn.
Box2 extentThrough(IGeodataXform& way, const Box2& area);

}  // namespace vexa
