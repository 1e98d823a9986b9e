// Where an image is feathered into what lies below it. Its seams are its outermost pixels beside which the others go on; from
// there inwards it gains weight, until it counts alone.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <vector>

namespace vexa {

// A weight from 0 to 1 for each pixel of `image`, which lies in `whole` from (x, y) on: its distance from the nearest seam,
// in widths of the blending zone. The zone is measured in pixels of the planes. Empty when no seam is there: all weigh 1.
std::vector<double> seamWeights(const Plane& image, const Plane& whole, int32_t x, int32_t y, double zoneX,
                                double zoneY);

}  // namespace vexa
