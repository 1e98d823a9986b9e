/*
 * Tabulates the cubic kernel for evenly spaced shares and passes the table to the general
 * interpolation.
 */
#include "pixel/interpolator.h"

namespace vexa {

CubicWeights::CubicWeights(double a) : a_(a) {
    double share = 0;
    for (auto& row : rows_) {
        // At a share of 0.25, the distances are 1.25, 0.25, 0.75 and 1.75.
        row = {CubicKernel(share + 1, a), CubicKernel(share, a), CubicKernel(1 - share, a), CubicKernel(2 - share, a)};
        share += 1.0 / steps;
    }
}

void resampleCubic(const Plane& source, const Region& region, SamplePlaces& places, const CubicWeights& weights,
                   Gaps gaps) {
    interpolate(source, region, places, Cubic{weights}, gaps);
}

}  // namespace vexa
