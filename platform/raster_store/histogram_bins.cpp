/*
 * Merges neighbouring bins into wider ones and moves the maximum to fit their width.
 */
#include "platform/raster_store/histogram_bins.h"

#include <algorithm>

namespace vexa {

BandHistogram withBins(const BandHistogram& histogram, size_t bins) {
    // Rounded up, so that no count is lost: 10 bins into 4 gives groups of 3. `bins` must not be
    // 0.
    const size_t before = histogram.counts.size(), together = std::max<size_t>((before + bins - 1) / bins, 1);
    BandHistogram made{histogram.minimum, histogram.maximum, std::vector<uint64_t>(bins)};
    for (size_t i = 0; i < before; ++i) made.counts[i / together] += histogram.counts[i];
    // In that example, a range of 0 to 10 becomes 0 to 12.
    if (before > 0)
        made.maximum = histogram.minimum + (histogram.maximum - histogram.minimum) / static_cast<double>(before) *
                                               static_cast<double>(bins * together);
    return made;
}

}  // namespace vexa
