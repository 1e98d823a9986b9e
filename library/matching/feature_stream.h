// Features as bytes, as tables keep them: a head, and a record of one length for each. What is read comes from outside:
// whatever it tells is held against the bytes that are there.
#pragma once

#include "matching/feature_set.h"

namespace vexa {

std::vector<uint8_t> WriteFeaturePoints(const FeatureSet& set);

// The first `most` of them, or all. Bytes of a set without features give an empty one. Raises E_FAIL for any others.
FeatureSet ReadFeaturePoints(std::span<const uint8_t> bytes, int32_t most = 0);

}  // namespace vexa
