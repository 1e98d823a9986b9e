// An image as matching sees it: its features, and where each of them lies on the map. This is either the whole image in
// its own pixels, which needs no place on the map, or a window of the map.
//
//     const Args options(parameters);
//     MatchedImage a(3, first, map), b(4, second, map);
//     a.extract(options), b.extract(options);
//     const PairMatches found = matched(a, b, options);
#pragma once

#include "command/args.h"
#include "matching/feature_set.h"
#include "matching/gray_image.h"
#include "platform/raster_core/grid_geometry.h"
#include "registration/base/point_table.h"
#include "registration/base/sensor_view.h"

#include <map>
#include <memory>
#include <vector>

namespace vexa {

struct IImageFeaturePoints;
struct IImageMatchPoints;
struct IRaster;
class PixelSource;

// Features are extracted by the parameters "PeakThreshold", "ReduceMethod", "ReduceLimit" and so on. With fewer columns
// and rows than the source has, each pixel stands for several of the source's.
void checkOptions(const Args& options);  // raises E_INVALIDARG for parameters that make no sense
FeatureSet extractFeatures(const PixelSource& gray, const Args& options, int32_t columns = 0, int32_t rows = 0);

class MatchedImage {
public:
    // The whole image in its own pixels, or in fewer: each then stands for `factor` pixels along both sides.
    MatchedImage(int32_t id, IUnknown* dataset, const SpatialReference& map, double factor = 1);
    // A window of the map.
    MatchedImage(int32_t id, IUnknown* dataset, const SpatialReference& map, const GridGeometry& window);

    void extract(const Args& options);

    // The places of features in this image, as rows whose point ids aren't set yet.
    std::vector<PointRow> placeFeatures(std::span<const Feature> visibleFeatures) const;
    Ref<IImageFeaturePoints> points() const;

    int32_t id = -1;
    int32_t columns = 0, rows = 0;  // the size in which features are counted
    FeatureSet features;
    // Known points with their places, by id. Corners are searched there, too.
    std::map<int32_t, Coord> knownPoints;
    // The pixels, when they are needed to find corners or to "Refine" matches.
    GrayImage gray;

    bool isWholePhoto() const { return !window_ && view_.frame(); }
    // Whether the pixels show the ground as if from below. This is so when the first row is the southernmost one.
    bool isMirrored() const;
    // The place of the other image's first pixel in this one. Both are windows of the map.
    Coord shiftOf(const MatchedImage& other) const;

private:
    std::shared_ptr<const PixelSource> pixels(bool extractBand) const;

    Ref<IUnknown> dataset_;
    SpatialReference map_;
    SensorView view_;
    std::optional<GridGeometry> window_;
};

struct PairMatches {
    int32_t from = -1, to = -1;
    struct Match {
        PointRow from, to;  // both have the same score, a distance
    };
    std::vector<Match> matches;
};

// The features of a set from an extraction or a table. Places are in pixels of its image, and ids are indices.
FeatureSet featuresOf(IImageFeaturePoints* points);

// Empty when the matches make no sense as a whole. With the width of photos, features that stand still in both don't
// match.
std::vector<FeatureMatch> matchedFeatures(const FeatureSet& from, const FeatureSet& to, const Args& options,
                                          double photoWidth = 0);
PairMatches matchImages(const MatchedImage& from, const MatchedImage& to, const Args& options);

Ref<IImageMatchPoints> newMatchPoints(const PairMatches& pairMatches, const SpatialReference& map);
PairMatches matchesOf(IImageMatchPoints* points);  // raises E_INVALIDARG for a point without a place

}  // namespace vexa
