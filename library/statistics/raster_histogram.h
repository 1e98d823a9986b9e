// The bins of a band's histogram, of equal width or between given breaks, and what is asked of them.
#pragma once

#include <vexa/ref.h>
#include <vexa/statistics.h>

#include <cstdint>
#include <utility>
#include <vector>

namespace vexa {

struct HistogramBins {
    int32_t count = 0;
    double minimum = 0, maximum = 0;
    double width = 1;            // of each bin, where there are no breaks
    std::vector<double> counts;  // none, or one for each bin
    std::vector<double> breaks;  // none, or the edges of all bins, ascending

    // A value outside of the bins belongs to the nearest one, a value on an edge to the bin that begins there.
    int32_t binOf(double value) const;
    std::pair<double, double> edgesOf(int32_t bin) const;  // lower, upper

    // The values between which a stretch works when it gives up that much at either end. A run of falling counts at an
    // end (fill pixels, mostly) is passed over, but at most up to the bin given: `leading` from below, `trailing` from
    // above, where 0 passes nothing.
    std::pair<double, double> percentClip(double low, double high, int32_t leading, int32_t trailing) const;
};

// A histogram that has counts alone: bins one wide, from 0 on.
Ref<IRasterHistogram> newHistogram(const std::vector<double>& counts);

}  // namespace vexa
