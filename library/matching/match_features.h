// Matches the descriptors of two images by the ratio test (Lowe 2004): the nearest descriptor must be clearly nearer
// than the next one. The search is exact, so that the same features give the same matches everywhere.
#pragma once

#include "matching/feature_set.h"

namespace vexa {

struct MatchOptions {
    // The most that the squared distance of the nearest may be, as a share of the next one's.
    double distanceRatio = 0.5;
    // Each feature must be the nearest of the other. One of the two must be clearly nearer than the next one, so that
    // the order of the images makes no difference.
    bool bothWays = false;
    // If both images are whole photos, their width in pixels. Matches at the same pixel of both photos are then
    // dropped, with all matches beside them. 0 keeps all.
    double photoWidth = 0;
};

// Returns the matches in the order of `from`. Descriptors that don't have the length of SIFT's match nothing.
std::vector<FeatureMatch> matchFeatures(const FeatureSet& from, const FeatureSet& to, const MatchOptions& options = {});

}  // namespace vexa
