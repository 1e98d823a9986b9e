// A plane's values at cells of another size. Nearest takes the pixel at the cell's centre; majority the most frequent
// value that the cell covers, the smallest of several. Bilinear and cubic mix: where the cells are coarser than the pixels
// each takes in all that it covers, and invalid pixels have no weight. A cell is valid when the pixel at its centre is.
#pragma once

#include "platform/raster_core/plane_view.h"

namespace vexa {

// The first codes of the resampling methods; all further methods sample like one of these.
enum class Resampling { nearest = 0, bilinear = 1, cubic = 2, majority = 3 };

// Where the cells of the target begin in the source, in pixels, and how far they lie apart.
struct SampleAxis {
    double start = 0, step = 1;
};
void samplePlane(const Plane& source, const SampleAxis& x, const SampleAxis& y, const Plane& target,
                 Resampling resampling);

}  // namespace vexa
