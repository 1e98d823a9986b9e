// Reads the stored statistics of a band, without reading pixels.
#pragma once

#include <vexa/statistics.h>

namespace vexa {

// Copies a band's statistics and histogram into a StatsHistogram. The bin of the ignored value is emptied; `ignoredValue` is
// converted to the band's pixel type. S_FALSE for a band without statistics.
HRESULT takeKnownStatistics(IUnknown* band, IUnknown* key, VARIANT* ignoredValue, IUnknown* target);

}  // namespace vexa
