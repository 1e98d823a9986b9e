// Weights for feathering an image into what lies below it. The seams of an image are its outermost pixels where other
// images continue, or the edge of its footprint. Inwards from there the image gains weight until it alone shows.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"

#include <vector>

namespace vexa {

// How wide the blending zone is, in pixels of the planes.
struct BlendZone {
    double x = 10, y = 10;
};

// A weight for each pixel of `image`, which lies in `whole` from (x, y) on: the distance from the nearest seam, in
// widths of the zone. From 1 on the image alone shows; the largest weight is the square root of 2. Empty when there is
// no seam.
std::vector<double> seamWeights(const Plane& image, const Plane& whole, int32_t x, int32_t y, BlendZone zone);
// Computes such weights from the edge of a footprint, for the cells of `window`. Pixels outside of the footprint get 0.
std::vector<double> footprintWeights(const Shape& footprint, const GridGeometry& grid, const CellWindow& window,
                                     BlendZone zone);

}  // namespace vexa
