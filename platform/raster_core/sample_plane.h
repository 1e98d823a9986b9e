// Resamples a plane to cells of another size. Nearest takes the pixel at the cell's centre; majority takes the most
// frequent value in the cell, and the smallest one of equally frequent values. Bilinear and cubic interpolate; for
// cells larger than pixels, the kernel is widened to the cell. Invalid pixels have no weight. A cell is valid when the
// pixel at its centre is; with majority, when any pixel in it is.
#pragma once

#include "platform/raster_core/plane_view.h"

namespace vexa {

// The first codes of the resampling methods. Other methods use one of these to sample planes.
enum class Resampling { nearest = 0, bilinear = 1, cubic = 2, majority = 3 };

// Positions of target cells along one axis of a source. `start` and `step` may be in other units than the source's
// pixels, such as cells of the whole raster when the source is a pyramid level; `pixel` is the size of a source pixel
// in these units.
struct SampleAxis {
    double start = 0, step = 1;
    double pixel = 1;           // size of a source pixel, in the units of `start` and `step`
    int64_t skippedPixels = 0;  // pixels of the raster before the first one of the source plane

    double pixelAt(double cell) const { return (start + cell * step) / pixel - static_cast<double>(skippedPixels); }
    double width() const { return step / pixel; }  // of a cell, in source pixels

    // Rounds both numbers so that `start` plus any multiple of `step` has no rounding error. The cells of a target that
    // is read in blocks then have bit-identical positions. No cell moves by more than a thousandth.
    static SampleAxis makeExact(double start, double step, int64_t cells);
};
void samplePlane(const Plane& source, const SampleAxis& x, const SampleAxis& y, const Plane& target,
                 Resampling resampling);

}  // namespace vexa
