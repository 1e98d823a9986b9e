// What is known of the matches of two images as a whole tells which of them are wrong, or that all are.
#pragma once

#include "matching/feature_set.h"
#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"

#include <string_view>

namespace vexa {

// Two images of one ground have lines that belong to each other. Removes the matches that lie off theirs by more than
// `factor` times the mean of the better half; 0 switches it off. Below 16 matches, which any lines can be laid through, all
// stay. False when no more than three are left.
bool RemoveEpipolarOutliers(std::vector<FeatureMatch>& matches, double factor);

// Whether the way from one image to the other stretches neither axis much more than the other, nor both by more than the
// scale limit or less than its inverse; a limit of 0 says nothing. Wrong matches do. False below four matches.
bool CheckAffineScale(std::span<const FeatureMatch> matches, double ratioLimit, double scaleLimit);
bool CheckAffineScaleRatio(std::span<const FeatureMatch> matches, double ratioLimit);

// Places of matches in the list by cells of a grid over the first image, row after row.
struct MatchBuckets {
    double cellWidth = 1, cellHeight = 1;
    std::vector<std::vector<size_t>> matches;
};
MatchBuckets BucketMatchPoints(std::span<const FeatureMatch> matches, const Box2& pixels, int32_t columns,
                               int32_t rows);

// How alike, in percent, Harris corners must be for a match: "LOW", "HIGH" or anything else.
int32_t ParseSimilarityLevel(std::string_view similarity);

struct MeanAndDeviation {
    double mean = 0, deviation = 0;
};
MeanAndDeviation ComputeArrayMeanAndDeviation(std::span<const double> values);  // raises E_INVALIDARG for none

// Where the features lie in another grid of the same ground. Raises when one has no place there, and changes nothing then.
void TransferFeaturePoints(FeatureSet& set, const GridGeometry& from, const SpatialReference& fromReference,
                           const GridGeometry& to, const SpatialReference& toReference);

}  // namespace vexa
