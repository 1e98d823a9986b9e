// How images of any grid and reference come into one: the area that they take there, their cells, and the images themselves.
#pragma once

#include <vexa/raster.h>

#include "platform/raster_core/pixel_source_object.h"

#include <vector>

namespace vexa {

// Empty for an image without a source, or one that can't be shown there. Those of other references are found on all cores.
std::vector<Box2> extentsIn(const SpatialReference& reference, std::span<const SourceBands> images);
std::pair<double, double> cellIn(const SourceBands& image, const SpatialReference& reference);

// The images in the cells of this grid. Those that lie in such cells already are read as they are; those that lie outside of
// it, or had no source, have none.
std::vector<SourceBands> broughtInto(const GridGeometry& grid, const SpatialReference& reference,
                                     std::span<const SourceBands> images, std::span<const Box2> extents,
                                     rstResamplingTypes method);

}  // namespace vexa
