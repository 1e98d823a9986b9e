/*
 * Shifts edges by half a bin where bins of width 1 hold integers, and turns fractions back into
 * counts.
 */
#include "statistics/band_histogram.h"

#include <algorithm>
#include <cmath>

namespace vexa {

BandHistogram histogramOf(const BandStatistics& statistics) {
    BandHistogram histogram;
    const bool centred = statistics.resolution == 1 && !statistics.hasFractions;
    histogram.minimum = statistics.limitMin - (centred ? 0.5 : 0);
    histogram.maximum = histogram.minimum + static_cast<double>(statistics.bins.size()) * statistics.resolution;
    for (const double share : statistics.bins)
        histogram.counts.push_back(static_cast<uint64_t>(std::llround(share * statistics.sampleCount)));
    return histogram;
}

// For -0.5, 255.5 and 256 bins the width is 1 and the first centre, 0, is whole, so the result is
// {256, 1, 0, 255}.
BinLayout layoutOf(double lowest, double highest, int32_t bins) {
    const double width = (highest - lowest) / std::max(bins, 1);
    const bool centred = width == 1 && lowest + 0.5 == std::floor(lowest + 0.5);
    if (centred) return {bins, width, lowest + 0.5, highest - 0.5};
    return {bins, width, lowest, highest};
}

}  // namespace vexa
