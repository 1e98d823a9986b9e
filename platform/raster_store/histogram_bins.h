// Reduces the number of bins of a histogram.
#pragma once

#include "platform/raster_store/raster_info.h"

namespace vexa {

// The result has `bins` bins. Each combines the same number of neighbours, and bins that are left over are empty.
BandHistogram withBins(const BandHistogram& histogram, size_t bins);

}  // namespace vexa
