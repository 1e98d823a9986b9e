// Histogram matching: a lookup table that gives an image the distribution of another histogram. Each value is mapped to
// the value with the same cumulative frequency.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace vexa {

struct CountedValues {
    std::vector<double> counts;
    double minimum = 0, maximum = 0;  // outer edges of the first and last bin; equal if unknown
};

// Entry v of the result is the new value for v, whatever the width of the bins. Raises E_INVALIDARG for a histogram
// without counts or with values too large for a table.
std::vector<int32_t> matchHistograms(const CountedValues& given, const CountedValues& wished);

// The cumulative frequencies, scaled to end at 255 (for up to 255 bins) or 4095, and rounded up.
std::vector<double> scaledSums(std::span<const double> counts);

}  // namespace vexa
