// Speckle filters for radar images: Lee (1980), refined Lee (1981), Frost et al. (1982), and enhanced Lee and Gamma MAP
// (Lopes et al. 1990). Each pixel is replaced by an estimate from its window, which stays close to the pixel at edges
// and points and close to the mean elsewhere. For complex pixels the intensity is estimated and the phase kept.
#pragma once

#include "filter/basic_filter.h"

#include <vexa/pixel_filters.h>

namespace vexa {

struct SpeckleSuppression {
    int32_t method = SpeckleMethodLee;  // unknown methods mean Lee
    int32_t noise = MultiplicativeNoise;
    FilterWindow window = FilterWindow::centredOn(7, 7);
    double additiveVariance = 0.25, additiveMean = 0, multiplicativeMean = 1;
    int32_t looks = 1;
    double damping = 1;
    bool amplitudes = false;  // real pixels are amplitudes; the estimate is made of their squares
};

// Only pixels whose window lies inside the plane change; the validity mask doesn't. Raises E_FAIL for 8-bit pixels and
// smaller ones.
void suppressSpeckle(const Plane& plane, const SpeckleSuppression& settings);

}  // namespace vexa
