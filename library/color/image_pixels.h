// All bands of an image on cells of the mosaic, in its reference and as its pixels: what measuring and matching look at.
#pragma once

#include "color/image_colors.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/pixel_source_object.h"

#include <vector>

namespace vexa {

std::vector<OwnedPlane> readOnto(const GridGeometry& cells, const SourceBands& image, const MosaicColors& mosaic);

}  // namespace vexa
