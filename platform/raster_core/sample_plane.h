// A plane's values at cells of another size. Nearest takes the pixel at the cell's centre; majority the most frequent
// value that the cell covers, the smallest of several. Bilinear and cubic mix: where the cells are coarser than the pixels
// each takes in all that it covers, and invalid pixels have no weight. A cell is valid when the pixel at its centre is.
#pragma once

#include "platform/raster_core/plane_view.h"

namespace vexa {

// The first codes of the resampling methods; all further methods sample like one of these.
enum class Resampling { nearest = 0, bilinear = 1, cubic = 2, majority = 3 };

// Where the cells of a target lie along one direction of a source. Start and step may count cells of `pixel` pixels, as
// those of the whole raster are for a level of its pyramid.
struct SampleAxis {
    double start = 0, step = 1;
    double pixel = 1;    // how long a pixel of the source is
    int64_t before = 0;  // pixels that lie before those that are there

    double at(double cell) const { return (start + cell * step) / pixel - static_cast<double>(before); }
    double width() const { return step / pixel; }  // of a cell, in pixels

    // The same, rounded so little that no cell moves by a thousandth, and so far that `start` and any number of steps add
    // up without an error. A target that is read in blocks then has the same places in all of them, to the last bit.
    static SampleAxis exact(double start, double step, int64_t cells);
};
void samplePlane(const Plane& source, const SampleAxis& x, const SampleAxis& y, const Plane& target,
                 Resampling resampling);

}  // namespace vexa
