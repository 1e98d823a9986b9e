#include "statistics/band_histogram.h"

#include <algorithm>
#include <cmath>

namespace vexa {

BandHistogram histogramOf(const BandStatistics& finished) {
    BandHistogram histogram;
    const bool centred = finished.resolution == 1 && !finished.hasFractions;
    histogram.minimum = finished.limitMin - (centred ? 0.5 : 0);
    histogram.maximum = histogram.minimum + static_cast<double>(finished.bins.size()) * finished.resolution;
    for (const double share : finished.bins)
        histogram.counts.push_back(static_cast<uint64_t>(std::llround(share * finished.sampleCount)));
    return histogram;
}

BinLayout layoutOf(double lowest, double highest, int32_t bins) {
    const double width = (highest - lowest) / std::max(bins, 1);
    const bool centred = width == 1 && lowest + 0.5 == std::floor(lowest + 0.5);
    if (centred) return {bins, width, lowest + 0.5, highest - 0.5};
    return {bins, width, lowest, highest};
}

BandHistogram withBins(const BandHistogram& histogram, size_t bins) {
    const size_t before = histogram.counts.size(), together = std::max<size_t>((before + bins - 1) / bins, 1);
    BandHistogram made{histogram.minimum, histogram.maximum, std::vector<uint64_t>(bins)};
    for (size_t i = 0; i < before; ++i) made.counts[i / together] += histogram.counts[i];
    if (before > 0)
        made.maximum = histogram.minimum + (histogram.maximum - histogram.minimum) / static_cast<double>(before) *
                                               static_cast<double>(bins * together);
    return made;
}

}  // namespace vexa
