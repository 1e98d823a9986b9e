// What a band knows of itself already, without a look at its pixels.
#pragma once

#include <vexa/statistics.h>

namespace vexa {

// Puts a band's statistics and histogram into a StatsHistogram. The bin of the ignored value counts nothing; that value
// becomes one of the band's pixel type. S_FALSE for a band without statistics.
HRESULT takeKnownStatistics(IUnknown* band, IUnknown* key, VARIANT* ignored, IUnknown* target);

}  // namespace vexa
