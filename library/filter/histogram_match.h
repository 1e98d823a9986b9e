// The table that gives pixels of one distribution that of another: each value becomes the one at which the wished
// distribution has come as far as the given one has at it.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace vexa {

struct CountedValues {
    std::vector<double> counts;
    double minimum = 0, maximum = 0;  // outer edges of the first and last bin; equal: unknown
};

// Entry v is the new value for v, however wide the bins are. E_INVALIDARG for a histogram without counts, or one whose
// values are too large for a table.
std::vector<int32_t> matchHistograms(const CountedValues& given, const CountedValues& wished);

// Running sums, scaled so that they end at 255 (up to 255 counts) or 4095, and rounded up.
std::vector<double> scaledSums(std::span<const double> counts);

}  // namespace vexa
