// The values behind an object that hosts see as IUniqueValues.
#pragma once

#include "statistics/value_counts.h"

namespace vexa {

// The values of an object of our own, which must stay alive meanwhile; null for any other.
ValueCounts* valueCountsOf(IUnknown* object);

}  // namespace vexa
