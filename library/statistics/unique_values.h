// Direct access to the values behind an IUniqueValues.
#pragma once

#include "statistics/value_counts.h"

namespace vexa {

// Null if the object isn't of this library. The pointer is valid as long as the object lives.
ValueCounts* valueCountsOf(IUnknown* object);

}  // namespace vexa
