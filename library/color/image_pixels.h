// Reads all bands of an image into cells of the mosaic, in the mosaic's reference. Measuring and matching work on these
// pixels.
#pragma once

#include "color/image_colors.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/plane_correction.h"
#include "platform/raster_core/pixel_source_object.h"

#include <functional>
#include <vector>

namespace vexa {

// Large images are read in parts: `goesOn` is called before each, and may throw to cancel.
OwnedPlanes readOnto(const GridGeometry& cells, const SourceBands& image, const MosaicColors& mosaic,
                     const std::function<void()>& goesOn = {});
// The same pixels with `correction` applied, unless it is null.
OwnedPlanes readShown(const GridGeometry& cells, const SourceBands& image, const MosaicColors& mosaic,
                      const PlaneCorrection* correction, const std::function<void()>& goesOn);

}  // namespace vexa
