// Finds Harris corners of one image in another that shows the same part of the map. Images must lie where they should
// but for a few cells, without rotation or another scale. Matches are as exact as images allow.
#pragma once

#include "command/args.h"
#include "matching/feature_set.h"
#include "matching/gray_image.h"
#include "matching/robust_fit.h"
#include "platform/com/text.h"

namespace vexa {

inline constexpr auto harrisCorrelator = "RyZMch";  // the name in parameters

// The correlator with this name, in any letters; `otherwise` for unknown names.
inline std::string correlatorNamed(const std::string& name, const std::string& otherwise) {
    for (const char* known : {siftCorrelator, harrisCorrelator})
        if (equalNoCase(name, known)) return known;
    return otherwise;
}

// Keeps the best corner in each square of the image. "MatchPointDensity" tells how many squares each of the image's
// bins has.
struct CornerSquares {
    int32_t bins = 9, minWidth = 31;  // bins of the image; least width of a square, in pixels
};
FeatureSet extractCorners(const GrayImage& image, const Args& options, const CornerSquares& squares = {});

// `shift` is where pixel (0, 0) of the second image lies in the first. Corners are searched within "SearchRadius"
// pixels (64) of their places, and must be as alike as "Similarity" says. Points that are known in both images are
// searched around their place in the second one. Distances are from 0 (the same) to 1.
std::vector<FeatureMatch> matchCorners(const FeatureSet& corners, std::span<const PlacePair> knownPairs,
                                       const GrayImage& from, const GrayImage& to, Coord shift, const Args& options);

}  // namespace vexa
