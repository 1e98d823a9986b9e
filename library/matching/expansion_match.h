// Many exact matches of two images of which a few are known: each tells where the corners beside it lie in the other image, and
// what is found there tells of the next ones. Images may be turned against each other.
#pragma once

#include "matching/feature_set.h"
#include "matching/gray_image.h"

namespace vexa {

struct ExpansionOptions {
    double alike = 0.75;        // the least score
    int32_t searchRadius = 64;  // pixels around the place that the nearest match tells; close to it fewer are enough
};

// Distances are from 0 (the same) to 1, and there are no ids: these are no features that others know. Where no three of the known
// matches agree on how the images are turned, these stay as they are.
std::vector<FeatureMatch> expandMatches(std::span<const FeatureMatch> known, std::span<const Feature> corners,
                                        const GrayImage& from, const GrayImage& to,
                                        const ExpansionOptions& options = {});

// Which of these angles, in degrees from 0 to 360, lie in the fullest of 24 equal parts of the circle.
std::vector<bool> FindDominantRotation(std::span<const double> angles);

}  // namespace vexa
