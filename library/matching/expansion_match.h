// Region growing: a few known matches of two images lead to many exact ones. Each match predicts where the corners
// beside it lie in the other image, and each corner that is found there predicts the next ones. The images may be
// rotated against each other.
#pragma once

#include "matching/feature_set.h"
#include "matching/gray_image.h"

namespace vexa {

struct ExpansionOptions {
    double minCorrelation = 0.75;  // the least correlation of a match
    // The widest search around a predicted place, in pixels; near a known match it is narrower.
    int32_t searchRadius = 64;
};

// The distance of a match is 1 - correlation. The features have no ids, as they belong to no stored set. When the known
// matches don't settle an affine transformation, they are returned as they are.
std::vector<FeatureMatch> expandMatches(std::span<const FeatureMatch> knownMatches, std::span<const Feature> corners,
                                        const GrayImage& from, const GrayImage& to,
                                        const ExpansionOptions& options = {});

// Tells which of these angles (degrees from 0 to 360) lie in the fullest of 24 equal bins.
std::vector<bool> FindDominantRotation(std::span<const double> angles);

}  // namespace vexa
