// Filters that look at all matches of two images together: they find the wrong ones, or tell that all are wrong.
#pragma once

#include "matching/feature_set.h"
#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"

#include <string_view>

namespace vexa {

// Removes matches that lie too far off their epipolar lines: their error is more than `factor` times the sum of errors
// in the better half, divided by the number of all matches. 0 switches the filter off. It also keeps all matches when
// there are fewer than 16, as an epipolar geometry fits nearly any of these. False when no more than three are left.
bool RemoveEpipolarOutliers(std::vector<FeatureMatch>& matches, double factor);

// Whether the affine transformation between the images is plausible. It isn't when one axis is scaled `ratioLimit`
// times as much as the other, or when an axis is scaled by more than `scaleLimit` or less than its inverse. A ratio
// limit of 0 allows everything, a scale limit of 0 any scale. False below four matches.
bool CheckAffineScale(std::span<const FeatureMatch> matches, double ratioLimit, double scaleLimit);
bool CheckAffineScaleRatio(std::span<const FeatureMatch> matches, double ratioLimit);

// The indices of matches by the cells of a grid over the first image, row after row.
struct MatchBuckets {
    double cellWidth = 1, cellHeight = 1;
    std::vector<std::vector<size_t>> matches;
};
MatchBuckets BucketMatchPoints(std::span<const FeatureMatch> matches, const Box2& pixels, int32_t columns,
                               int32_t rows);

// The least likeness of matched Harris corners, in percent, for "LOW", "HIGH" or any other text.
int32_t ParseSimilarityLevel(std::string_view similarity);

struct MeanAndDeviation {
    double mean = 0, deviation = 0;
};
MeanAndDeviation ComputeArrayMeanAndDeviation(std::span<const double> values);  // raises E_INVALIDARG for an empty list

// Moves features to their places in another grid over the same ground. Raises when a feature has no place there, and
// changes nothing then.
void TransferFeaturePoints(FeatureSet& set, const GridGeometry& from, const SpatialReference& fromReference,
                           const GridGeometry& to, const SpatialReference& toReference);

}  // namespace vexa
