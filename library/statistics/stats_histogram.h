// The way to the values behind an IStatsHistogram. Our own code works on them directly: an interface call for each
// pixel would take most of the time.
#pragma once

#include <vexa/statistics.h>

#include "statistics/band_statistics.h"

namespace vexa {

// They live as long as the object; E_FAIL for an object that isn't of class StatsHistogram.
BandStatistics& statisticsOf(IUnknown* object);

}  // namespace vexa
