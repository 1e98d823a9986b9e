#include "pixel/interpolator.h"

namespace vexa {

CubicWeights::CubicWeights(double a) : a_(a) {
    double way = 0;
    for (auto& row : rows_) {
        row = {CubicKernel(way + 1, a), CubicKernel(way, a), CubicKernel(1 - way, a), CubicKernel(2 - way, a)};
        way += 1.0 / steps;
    }
}

void resampleCubic(const Plane& source, const Region& region, SamplePlaces& places, const CubicWeights& weights,
                   Gaps gaps) {
    interpolate(source, region, places, Cubic{weights}, gaps);
}

}  // namespace vexa
