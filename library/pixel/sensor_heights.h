// Where the model of a sensor has the heights of the ground from. Cameras for video have no factor and no offset, and report a
// missing elevation raster as a failure: callers that read or copy these settings ask here.
#pragma once

#include <vexa/raster.h>
#include <vexa/ref.h>
#include <vexa/xform.h>

namespace vexa {

// The elevation raster that the model follows; null without one, and for what is no sensor.
Ref<IRaster> elevationOf(IUnknown* sensor);

struct HeightSettings {
    double constantZ = 0, factor = 1, offset = 0;
    VARIANT_BOOL correctsGeoid = VARIANT_FALSE;

    static HeightSettings of(ISensorXform& sensor);
    void giveTo(ISensorXform& sensor) const;
};

}  // namespace vexa
