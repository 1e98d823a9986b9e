// Suppresses the speckle of radar images: each pixel becomes an estimate from the window around it. Where the window
// holds an edge or a point the estimates keep near the pixel, and elsewhere near the mean. Complex pixels keep their
// phase, and their intensity is what is estimated.
#pragma once

#include "filter/basic_filter.h"

#include <vexa/pixel_filters.h>

namespace vexa {

struct SpeckleSuppression {
    int32_t method = SpeckleMethodLee;  // an unknown one is Lee's
    int32_t noise = MultiplicativeNoise;
    FilterWindow window = FilterWindow::centred(7, 7);
    double additiveVariance = 0.25, additiveMean = 0, multiplicativeMean = 1;
    int32_t looks = 1;
    double damping = 1;
    bool amplitudes = false;  // real pixels are amplitudes, and their squares are what is estimated
};

// Only pixels whose window lies inside the plane change; validity doesn't. E_FAIL for 8-bit pixels and smaller ones.
void suppressSpeckle(const Plane& plane, const SpeckleSuppression& settings);

}  // namespace vexa
