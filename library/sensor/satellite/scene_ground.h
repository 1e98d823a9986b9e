// The domain of a satellite image's transform: the footprint of the image with a margin of a tenth, in which the model
// is still valid.
#pragma once

#include <vexa/geometry.h>

#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "xform/through.h"

namespace vexa {

// `size` is in samples and lines. Null when no ray of the image meets the ground.
inline Ref<IGeometryCollection> groundOfScene(IGeodataXform& xform, Coord size, ISpatialReference* reference) {
    const Box2 image{-0.5 - size.x / 10, 0.5 - size.y * 1.1, size.x * 1.1 - 0.5, 0.5 + size.y / 10};
    const Ref<IEnvelope> area = newEnvelope(image, nullptr);
    if (xform.TransformExtent(TransformForward, area.get()) != S_OK) return nullptr;
    const auto domains = create<IGeometryCollection>(classes::GeometryBag);
    check(domains->AddGeometry(newGeometry(shapeOf(area.get()), reference).get()));
    return domains;
}

}  // namespace vexa
