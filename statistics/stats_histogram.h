// The object behind IStatsHistogram. Our own code takes it by implementation<StatsHistogram>(object) and works on its
// statistics directly: an interface call for each pixel would take most of the time.
#pragma once

#include <vexa/statistics.h>

#include "platform/core/persisted.h"
#include "statistics/band_statistics.h"

namespace vexa {

class StatsHistogram;

// The statistics of an object of our own; E_FAIL for any other.
BandStatistics& statisticsOf(IUnknown* object);

}  // namespace vexa
