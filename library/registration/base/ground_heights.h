// The height of the ground in an area of a map, for images that need a single height.
#pragma once

#include <vexa/ref.h>
#include <vexa/unknown.h>

#include "platform/geometry/spatial_reference.h"
#include "xform/ground.h"

#include <optional>

namespace vexa {

struct GroundHeights {
    double mean, minimum, maximum;

    // `elevation` is anything that stands for a raster. No result when it has no heights in the area.
    static std::optional<GroundHeights> of(IUnknown* elevation, const Box2& area, const SpatialReference& map,
                                           const GroundScale& scale = {});
};

}  // namespace vexa
