// Smooths a plane before it is made much smaller, so that nothing finer than the new pixels is left to flicker. Only
// the pixels that will be sampled are computed, each from the valid pixels around it.
#pragma once

#include "platform/raster_core/sample_places.h"

namespace vexa {

struct GaussianBlur {
    double minScale = 2;          // below that in both directions nothing is done
    double sigmaPerScale = 0.25;  // in source pixels
    double tailLevel = 0.05;      // where the bell is cut, of its height
    double maxScale = 10;         // larger ones smooth no more than this

    // The smoothed pixels and their validity go to `target`, of the same size and type; all others there are invalid.
    // False when there is nothing to smooth, and the target is as it was.
    bool Apply(const Plane& source, const Plane& target, double scaleX, double scaleY, SamplePlaces& places) const;

    static std::vector<double> MakeWeights(double sigma, int32_t radius);  // of -radius ... radius; the middle one is 1
};

}  // namespace vexa
