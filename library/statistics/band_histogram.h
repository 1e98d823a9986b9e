// A histogram as files and hosts know it, by the outer edges of its first and its last bin, and as statistics count it.
// Whole numbers stand in the middle of bins one wide: 0 to 255 make bins from -0.5 to 255.5.
#pragma once

#include "platform/raster_store/histogram_bins.h"
#include "statistics/band_statistics.h"

namespace vexa {

BandHistogram histogramOf(const BandStatistics& finished);

// Where such bins lie among statistics, for BandStatistics::defineHistogram.
struct BinLayout {
    int32_t count = 0;
    double width = 1, minimum = 0, maximum = 0;
};
BinLayout layoutOf(double lowest, double highest, int32_t bins);

}  // namespace vexa
