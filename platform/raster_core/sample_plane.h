// A plane's values between its pixels, bilinear or cubic. Where the cells are coarser than the pixels each takes in all
// that it covers. Invalid pixels have no weight; a cell is valid when the pixel at its centre is.
#pragma once

#include "platform/raster_core/plane_view.h"

namespace vexa {

// Keys' weight of a pixel in cubic convolution, by its distance; `a` is the slope at 1, commonly -0.5.
double CubicKernel(double distance, double a);

// Where the cells of the target begin in the source, in pixels, and how far they lie apart.
struct SampleAxis {
    double start = 0, step = 1;
};
void samplePlane(const Plane& source, const SampleAxis& x, const SampleAxis& y, const Plane& target, bool cubic);

}  // namespace vexa
