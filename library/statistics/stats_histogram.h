// Direct access to the BandStatistics behind an IStatsHistogram, because an interface call for each pixel would take
// most of the time.
#pragma once

#include <vexa/statistics.h>

#include "statistics/band_statistics.h"

namespace vexa {

// The reference is valid as long as the object lives. Raises E_FAIL if the object isn't of class StatsHistogram.
BandStatistics& statisticsOf(IUnknown* object);

}  // namespace vexa
