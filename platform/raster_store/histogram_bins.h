// Histograms with fewer bins than they were counted in.
#pragma once

#include "platform/raster_store/raster_info.h"

namespace vexa {

// So many bins, of which each combines equally many neighbours where there were more; empty ones fill up the rest.
BandHistogram withBins(const BandHistogram& histogram, size_t bins);

}  // namespace vexa
