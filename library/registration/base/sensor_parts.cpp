/*
 * Walks an image's chain of transforms from its last step back to the nearest sensor model. For a
 * rational model, the steps in front of it are joined into the adjustment; for other models that
 * stays null.
 */
#include "registration/base/sensor_parts.h"

#include <vexa/satellite.h>

#include "platform/com/error.h"
#include "xform/through.h"
#include "xform/transform_chain.h"

namespace vexa {

SensorParts SensorParts::of(IGeodataXform* xform) {
    SensorParts parts;
    TransformChain chain = TransformChain::of(xform);
    for (size_t i = chain.steps.size(); i-- > 0 && !parts.model;) {
        parts.model = innerXform(chain.steps[i].get(), ISensorXform::iid);
        if (i > 0 && parts.model.query<IRPCXform>())
            parts.adjustment = TransformChain{{chain.steps.begin(), chain.steps.begin() + i}, {}}.whole();
    }
    return parts;
}

SensorParts SensorParts::of(IRaster* raster) {
    Ref<IGeodataXform> xform;
    if (const auto shown = queryAs<IRaster2>(raster)) check(shown->get_GeodataXform(xform.out()));
    return of(xform.get());
}

}  // namespace vexa
