// Where an image is feathered into what lies below it. Its seams are its outermost pixels beside which the others go on, or
// the edge of its footprint; from there inwards it gains weight, until it counts alone.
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

// A weight for each pixel of `image`, which lies in `whole` from (x, y) on: its distance from the nearest seam, in widths of
// the zone, at most the square root of 2; from 1 on it counts alone. Empty when no seam is there.
std::vector<double> seamWeights(const Plane& image, const Plane& whole, int32_t x, int32_t y, BlendZone zone);
// The same from the edge of a polygon; outside of it pixels weigh nothing. The image has the window's cells.
std::vector<double> footprintWeights(const Shape& footprint, const GridGeometry& grid, const CellWindow& window,
                                     BlendZone zone);

}  // namespace vexa
