// Which features of two images show the same thing: those whose descriptors are next to each other, and clearly nearer than
// to any other. The search is exact, so that the same features give the same matches everywhere.
#pragma once

#include "matching/feature_set.h"

#include <optional>

namespace vexa {

struct MatchOptions {
    double distanceRatio = 0.5;  // the nearest's squared distance, as a share of the next one's, is at most this
    bool bothWays = false;       // each must be the other's nearest
    double photoWidth = 0;       // of two photos: what stands still in them is no match, nor what lies beside it
    std::optional<double> tolerance = 20;  // in pixels, from the one perspective that most matches obey; none: all stay
};

// In the order of `from`. Features whose descriptors have another length than ours have no match.
std::vector<FeatureMatch> matchFeatures(const FeatureSet& from, const FeatureSet& to, const MatchOptions& options = {});

}  // namespace vexa
