// All bands of an image on cells of the mosaic, in its reference and as its pixels: what measuring and matching look at.
#pragma once

#include "color/image_colors.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/plane_correction.h"
#include "platform/raster_core/pixel_source_object.h"

#include <functional>
#include <vector>

namespace vexa {

// Large images come in parts: `goesOn` is called before each, and raises what shall end it.
std::vector<OwnedPlane> readOnto(const GridGeometry& cells, const SourceBands& image, const MosaicColors& mosaic,
                                 const std::function<void()>& goesOn = {});
// As a correction shows them, if there is one.
std::vector<OwnedPlane> readShown(const GridGeometry& cells, const SourceBands& image, const MosaicColors& mosaic,
                                  const PlaneCorrection* correction, const std::function<void()>& goesOn);

}  // namespace vexa
