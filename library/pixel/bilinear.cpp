/*
 * Forwards bilinear resampling to the shared interpolate, selecting Bilinear as the method.
 */
#include "pixel/interpolator.h"

namespace vexa {

void resampleBilinear(const Plane& source, const Region& region, SamplePlaces& places, Gaps gaps) {
    interpolate(source, region, places, Bilinear{}, gaps);
}

}  // namespace vexa
