#include "color/level_counts.h"

#include "color/level_map.h"

#include <algorithm>
#include <cmath>

namespace vexa {

BandStatistics levelsOf(rstPixelType pixels) {
    const LevelMap levels(pixels, 1);  // which knows all values
    BandStatistics all;
    all.defineHistogram(levels.entries, 1, levels.valueOf(levels.first), levels.valueOf(levels.last));
    return all;
}

void addLevels(BandStatistics& levels, const BandHistogram& histogram, const ValueRange& reach) {
    const auto most = static_cast<double>(levels.bins.size()) - 1;
    const auto binOf = [&](double level) {
        return static_cast<size_t>(std::clamp(level - levels.limitMin, 0.0, most));
    };
    const double width = (histogram.maximum - histogram.minimum) / static_cast<double>(histogram.counts.size());
    for (size_t bin = 0; bin < histogram.counts.size(); ++bin) {
        if (histogram.counts[bin] == 0) continue;
        const double low = histogram.minimum + static_cast<double>(bin) * width;
        // Bins begin at whole numbers, or half a one before.
        const double first = std::max(std::ceil(low - 0.001), std::floor(reach.least)),
                     last = std::min(std::ceil(low + width - 0.001) - 1, std::ceil(reach.greatest));
        const size_t from = binOf(first > last ? std::floor(low + width / 2) : first),
                     to = first > last ? from : binOf(last);
        const double each = static_cast<double>(histogram.counts[bin]) / static_cast<double>(to - from + 1);
        for (size_t level = from; level <= to; ++level) levels.bins[level] += each;
    }
}

}  // namespace vexa
