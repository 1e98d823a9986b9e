// How high the ground lies in a part of a map, for those who need one height for an image.
#pragma once

#include <vexa/ref.h>
#include <vexa/unknown.h>

#include "platform/geometry/spatial_reference.h"
#include "xform/ground.h"

#include <optional>

namespace vexa {

struct GroundHeights {
    double mean, lowest, highest;

    // `elevation` is anything that stands for a raster; none where it knows no height there.
    static std::optional<GroundHeights> of(IUnknown* elevation, const Box2& area, const SpatialReference& map,
                                           const GroundScale& scale = {});
};

}  // namespace vexa
