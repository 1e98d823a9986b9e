// Divides values into the two groups into which they fall best: each belongs to the nearer mean (Ridler and Calvard
// 1978).
#pragma once

#include <algorithm>
#include <vector>

namespace vexa {

struct TwoGroups {
    double lowMean, highMean;                                   // the means
    double border() const { return (lowMean + highMean) / 2; }  // belongs to the lower group

    explicit TwoGroups(const std::vector<double>& values)
        : lowMean(std::ranges::min(values)), highMean(std::ranges::max(values)) {
        for (int round = 0; round < 100; ++round) {
            double sums[2]{}, counts[2]{};
            for (const double value : values) {
                sums[value > border()] += value;
                ++counts[value > border()];
            }
            if (counts[0] == 0 || counts[1] == 0) return;  // all values are alike
            const double before = border();
            lowMean = sums[0] / counts[0];
            highMean = sums[1] / counts[1];
            if (border() == before) return;
        }
    }
};

}  // namespace vexa
