// The model of an image's sensor, and what was put in front of it.
#pragma once

#include <vexa/raster.h>
#include <vexa/xform.h>
#include <vexa/ref.h>

namespace vexa {

// An adjustment moves the image's own coordinates before a rational model sees them; back from the map it comes last.
struct SensorParts {
    Ref<IGeodataXform> model, adjustment;  // null where there is none

    static SensorParts of(IRaster* raster);
    static SensorParts of(IGeodataXform* xform);
};

}  // namespace vexa
