// Applies a Gaussian low-pass filter before a plane is strongly reduced in size, which avoids aliasing. Only pixels
// that will be sampled are computed, from the valid pixels around them.
#pragma once

#include "platform/raster_core/sample_places.h"

namespace vexa {

struct GaussianBlur {
    double minScale = 2;          // no filter below this reduction in both directions
    double sigmaPerScale = 0.25;  // in source pixels per unit of reduction
    double tailLevel = 0.05;      // the kernel is cut where it falls to this share of its maximum
    double maxScale = 10;         // stronger reductions use the sigma of this one

    // Writes the filtered pixels and their validity to `target`, which has the same size and type; all other pixels
    // there become invalid. False, with the target unchanged, when no filter is needed.
    bool Apply(const Plane& source, const Plane& target, double scaleX, double scaleY, SamplePlaces& places) const;

    // Gives the weights for the offsets -radius to radius; the middle one is 1.
    static std::vector<double> MakeWeights(double sigma, int32_t radius);
};

}  // namespace vexa
