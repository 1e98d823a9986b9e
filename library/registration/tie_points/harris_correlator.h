// Corners of one image, looked for in another that shows the same part of the map: for images that lie where they should, but for a
// few cells. Takes no turns and no other sizes; is as exact as images can be.
#pragma once

#include "command/args.h"
#include "matching/feature_set.h"
#include "matching/gray_image.h"
#include "matching/robust_fit.h"

namespace vexa {

inline constexpr auto harrisCorrelator = "RyZMch";  // as parameters call it

// The best corner in each square of the image. "MatchPointDensity" tells how many squares each of the image's bins has.
struct CornerSquares {
    int32_t bins = 9, least = 31;  // pixels a side
};
FeatureSet extractCorners(const GrayImage& image, const Args& options, const CornerSquares& squares = {});

// `shift`: where pixel (0, 0) of the second image lies in the first. Corners are looked for within "SearchRadius" pixels (64) of
// their places, and must be as alike as "Similarity" says. Points that are known in both images are looked for around where the second
// one has them. Distances are from 0 (the same) to 1.
std::vector<FeatureMatch> matchCorners(const FeatureSet& corners, std::span<const PlacePair> known,
                                       const GrayImage& from, const GrayImage& to, Coord shift, const Args& options);

}  // namespace vexa
