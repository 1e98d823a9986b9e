// Weights of linear detectors: a target spectrum x stands out against a background whose bands have the covariance M
// when an image's bands are added up with the weights inv(M) x. Bands that carry nothing are left out, and M may be
// singular.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace vexa {

// Per target one weight and one mark for each band, one target after the other.
struct FilterWeights {
    std::vector<double> weights;
    std::vector<int32_t> used;
};

// `matrix` is symmetric and has a row for each band; `targets` holds a whole number of spectra. Methods are those of
// FilterWeightMethod.
FilterWeights filterWeights(std::span<const double> matrix, std::span<const double> targets, int32_t bandCount,
                            int32_t method);

}  // namespace vexa
