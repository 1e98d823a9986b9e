// How the pixels of a band come into a block: straight, at another cell size, or from another spatial reference or image space.
// Whatever the way, a pixel of the block shows what the band has where its centre lies.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"
#include "platform/geometry/spatial_reference.h"

namespace vexa {

// The block in the map.
struct BlockPlace {
    GridGeometry grid;             // its cells are the block's pixels
    SpatialReference reference;    // unknown: that of the band
    IGeodataXform* xform = nullptr;  // from the band's own space to the map; null when that is the map already
    rstResamplingTypes method = ResampleNearest;
};

void readBand(IRasterBand* band, const BlockPlace& place, const Plane& target);

}  // namespace vexa
