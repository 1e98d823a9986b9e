// Features as bytes, for tables: a header, then a record of fixed length for each feature. The bytes may be damaged, so
// every count and length in them is checked against their number.
#pragma once

#include "matching/feature_set.h"

namespace vexa {

std::vector<uint8_t> WriteFeaturePoints(const FeatureSet& set);

// Reads the first `maxCount` features, or all. A stored set without features gives an empty one. Raises E_FAIL for anything
// that isn't a stored set.
FeatureSet ReadFeaturePoints(std::span<const uint8_t> bytes, int32_t maxCount = 0);

}  // namespace vexa
