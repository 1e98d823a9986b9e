// Weights of linear matched filters for target detection. With the background covariance M and a target spectrum x, the
// weights inv(M) x enhance the target against the background. Bands without variance are left out, and M may be
// singular.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace vexa {

// One weight and one flag for each band, target by target.
struct FilterWeights {
    std::vector<double> weights;
    std::vector<int32_t> usedBands;
};

// `matrix` is symmetric, with a row for each band. `targets` contains complete spectra, one after the other. `method`
// is a FilterWeightMethod.
FilterWeights filterWeights(std::span<const double> matrix, std::span<const double> targets, int32_t bandCount,
                            int32_t method);

}  // namespace vexa
