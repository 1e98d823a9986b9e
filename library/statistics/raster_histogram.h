// The bins of a band's histogram, either of equal width or with given edges.
#pragma once

#include <vexa/ref.h>
#include <vexa/statistics.h>

#include "platform/raster_store/raster_info.h"

#include <cstdint>
#include <utility>
#include <vector>

namespace vexa {

struct HistogramBins {
    int32_t count = 0;
    double minimum = 0, maximum = 0;
    double width = 1;            // width of each bin, if there are no breaks
    std::vector<double> counts;  // empty, or one for each bin
    std::vector<double> breaks;  // empty, or the edges of all bins in ascending order

    // A value on an edge belongs to the bin that begins there, a value outside to the nearest bin.
    int32_t binOf(double value) const;
    std::pair<double, double> edgesOf(int32_t bin) const;  // lower and upper edge

    // The range for a percent clip stretch, which cuts off the percentages `low` and `high` at the ends. A run of
    // falling counts at an end, which is mostly fill pixels, is skipped first. `leading` and `trailing` are the last
    // bins that may be skipped from below and above; 0 skips nothing.
    std::pair<double, double> percentClip(double low, double high, int32_t leading, int32_t trailing) const;
};

// Makes a histogram from counts, with bins of width 1 from 0 on.
Ref<IRasterHistogram> newHistogram(const std::vector<double>& counts);
Ref<IRasterHistogram> newHistogram(const BandHistogram& stored);

}  // namespace vexa
