// Converts between two layouts of a histogram. Files and hosts give the outer edges of the first and last bin;
// BandStatistics gives the beginning and width of bins. Integers are in the middle of bins of width 1: the values 0 to
// 255 have bins from -0.5 to 255.5.
#pragma once

#include "platform/raster_store/histogram_bins.h"
#include "statistics/band_statistics.h"

namespace vexa {

BandHistogram histogramOf(const BandStatistics& statistics);

// The layout for BandStatistics::defineHistogram.
struct BinLayout {
    int32_t count = 0;
    double width = 1, minimum = 0, maximum = 0;
};
BinLayout layoutOf(double lowest, double highest, int32_t bins);

}  // namespace vexa
