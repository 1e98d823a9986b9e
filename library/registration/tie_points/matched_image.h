// An image as matching sees it: its features, and where each of them lies on the map. Either the whole image in its own pixels,
// which needs no place on the map, or what it shows in a window of the map.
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

// By the parameters that an extraction knows: "PeakThreshold", "ReduceMethod", "ReduceLimit" and so on. In fewer columns and
// rows than the source has each stands for more of its pixels.
void checkOptions(const Args& options);  // raises E_INVALIDARG for those that make no sense
FeatureSet extractFeatures(const PixelSource& gray, const Args& options, int32_t columns = 0, int32_t rows = 0);

class MatchedImage {
public:
    // In its own pixels, or in fewer: each stands for `factor` of them then, along both sides.
    MatchedImage(int32_t id, IUnknown* dataset, const SpatialReference& map, double factor = 1);
    // In a part of the map.
    MatchedImage(int32_t id, IUnknown* dataset, const SpatialReference& map, const GridGeometry& window);

    void extract(const Args& options);

    // Points that one image sees, without an id.
    std::vector<PointRow> placed(std::span<const Feature> seen) const;
    Ref<IImageFeaturePoints> points() const;

    int32_t id = -1;
    int32_t columns = 0, rows = 0;  // in which features count
    FeatureSet features;
    std::map<int32_t, Coord> tied;  // points that were known before, by their ids: corners are looked for there, too
    GrayImage gray;  // kept where corners are looked for in the pixels themselves: as features, or to "Refine" matches

    bool isWholePhoto() const { return !window_ && view_.frame(); }
    Coord shiftOf(const MatchedImage& other) const;  // where its first pixel lies in this image; both show the map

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
        PointRow from, to;  // with one score, a distance
    };
    std::vector<Match> matches;
};

// The features of a set that an extraction left, or that was stored; places count in pixels of its image, and ids are indices.
FeatureSet featuresOf(IImageFeaturePoints* points);

// None where what matched makes no sense as a whole. With the width of photos, what stands still in both is no match.
std::vector<FeatureMatch> matchedFeatures(const FeatureSet& from, const FeatureSet& to, const Args& options,
                                          double photoWidth = 0);
PairMatches matched(const MatchedImage& from, const MatchedImage& to, const Args& options);

Ref<IImageMatchPoints> newMatchPoints(const PairMatches& found, const SpatialReference& map);
PairMatches matchesOf(IImageMatchPoints* points);  // raises E_INVALIDARG for one without a place

}  // namespace vexa
