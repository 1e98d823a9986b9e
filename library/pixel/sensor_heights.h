// The elevation settings of a sensor model. Video cameras have no factor and no offset, and report a missing elevation
// raster as a failure; these functions hide the difference from callers that read or copy the settings.
#pragma once

#include <vexa/raster.h>
#include <vexa/ref.h>
#include <vexa/xform.h>

namespace vexa {

// The elevation raster of a sensor model; null if it has none or if the object is no sensor model.
Ref<IRaster> elevationOf(IUnknown* sensor);

struct HeightSettings {
    double constantZ = 0, factor = 1, offset = 0;
    VARIANT_BOOL correctsGeoid = VARIANT_FALSE;

    static HeightSettings of(ISensorXform& sensor);
    void giveTo(ISensorXform& sensor) const;
};

}  // namespace vexa
