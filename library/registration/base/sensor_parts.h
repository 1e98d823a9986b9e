// The model of an image's sensor, and the correction that an adjustment put in front of it.
#pragma once

#include <vexa/raster.h>
#include <vexa/xform.h>
#include <vexa/ref.h>

namespace vexa {

// A correction moves image coordinates before a rational model gets them. On the way back from the map it comes last.
struct SensorParts {
    Ref<IGeodataXform> model, adjustment;  // null when the image has none

    static SensorParts of(IRaster* raster);
    static SensorParts of(IGeodataXform* xform);
};

}  // namespace vexa
