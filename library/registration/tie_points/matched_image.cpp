/*
 * Finds features in images, matches those of two images and tells where the matches lie on the
 * map. An image is seen either through a window, which is a grid on the map, or in its own pixels,
 * perhaps at another size; this decides how pixels are read and how features are placed. An image
 * must first get its features, by `extract` or from outside, and `extract` also keeps the pixels
 * if the matching needs them. `matchImages` then chooses the method by what both images hold. The
 * last part turns features and matches into COM objects and back.
 */
#include "registration/tie_points/matched_image.h"

#include <vexa/image_points.h>
#include <vexa/raster.h>
#include <vexa/raster_dataset.h>

#include "matching/expansion_match.h"
#include "matching/gray_image.h"
#include "matching/match_features.h"
#include "matching/match_filters.h"
#include "matching/robust_fit.h"
#include "matching/sift.h"
#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/core/messages.h"
#include "platform/core/usable_memory.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "registration/base/gray_band.h"
#include "registration/base/kept_marks.h"
#include "registration/tie_points/harris_correlator.h"
#include "xform/through.h"

#include <cfloat>
#include <cmath>

namespace vexa {
namespace {

// Rounds to the nearest count, but never to 0: 1001 by 2 gives 501, and 3 by 10 gives 1.
int32_t dividedCount(int32_t count, double factor) { return std::max(static_cast<int32_t>(count / factor + 0.5), 1); }

SiftOptions siftOptions(const Args& args) {
    SiftOptions options;
    const auto read = [&](const char* name, auto& value) {
        // A negative number leaves the default, so callers can pass -1 for "not set".
        if (const auto given = args.number(name, value); given >= 0) value = given;
    };
    read("SkipLevels", options.skipLevels);
    read("ExtraKeypoints", options.extraKeypoints);
    read("PeakThreshold", options.peakThreshold);
    read("ThinRadius", options.thinRadius);
    read("ThinScale", options.thinScale);
    options.reduceTo(args.text("ReduceMethod", "Peak"), args.text("ReduceLimit"));
    return options;
}

// Any eight matches fit some epipolar geometry. Only when many more obey it, it is the true one.
constexpr size_t trueGeometry = 2 * EpipolarModel::needed;

// The parameter "EstimatorModel" chooses the geometry that matches must obey: "RANSAC_Homography" for flat ground,
// "RANSAC_Fundamental" for any ground, "None" for neither.
std::vector<FeatureMatch> matchesBy(const FeatureSet& from, const FeatureSet& to, const Args& args,
                                    double photoWidth = 0) {
    const std::string model = args.text("EstimatorModel", "RANSAC_Homography");
    const bool isAnyGround = model == "RANSAC_Fundamental";
    double tolerance = isAnyGround ? 1.5 : 20;
    // A threshold that can't be read as a number switches the geometry off, just as "None" does.
    // Without a threshold the default above holds.
    const bool isLimited =
        model != "None" && (!args.has("EstimatorThreshold") || readNumber(args.text("EstimatorThreshold"), tolerance));
    MatchOptions options{.photoWidth = photoWidth};
    options.distanceRatio = args.number("DistanceRatioThreshold", options.distanceRatio);
    options.bothWays = args.flag("BidirectionalMatching");
    std::vector<FeatureMatch> matches = matchFeatures(from, to, options);
    if (!isLimited) return matches;
    // Taken before the filter, which changes `matches`; both lists must be in the same order.
    const std::vector<PlacePair> places = placesOf(matches);
    // The two models treat failure differently. Without a perspective the matches stay as the
    // filter leaves them, but without a convincing epipolar geometry none is believed.
    if (!isAnyGround) keepObeying<PerspectiveModel>(matches, places, tolerance);
    else if (!keepObeying<EpipolarModel>(matches, places, tolerance, trueGeometry)) matches.clear();
    return matches;
}

}  // namespace

MatchedImage::MatchedImage(int32_t id, IUnknown* dataset, const SpatialReference& map, double factor)
    : id(id), dataset_(dataset), map_(map), view_(dataset, map) {
    // A factor of 2 searches an image of 4000 columns as 2000, and one below 1 enlarges it.
    // `window_` stays empty, which marks an image in its own pixels for all other methods.
    columns = dividedCount(view_.columns(), factor);
    rows = dividedCount(view_.rows(), factor);
}

// Here a pixel of the image is a cell of the window, whatever the size of the dataset.
MatchedImage::MatchedImage(int32_t id, IUnknown* dataset, const SpatialReference& map, const GridGeometry& window)
    : id(id),
      columns(window.columns),
      rows(window.rows),
      dataset_(dataset),
      map_(map),
      view_(dataset, map),
      window_(window) {}

// Gives the pixels to search. With a window they have exactly its grid; without one they have the
// dataset's own size, and `extractFeatures` brings them to `columns` x `rows`.
std::shared_ptr<const PixelSource> MatchedImage::pixels(bool extractBand) const {
    if (!window_) {
        // The marks that the view knows go before those that are kept for the dataset.
        const std::optional<Box2> told = view_.betweenMarks();
        return grayBand(Variant(dataset_),
                        {.extractBand = extractBand, .part = told ? told : betweenKeptMarks(dataset_.get())});
    }
    const auto dataset = dataset_.query<IRasterDataset2>();
    Ref<IRaster> raster;
    // Success codes other than S_OK count as failures here, and so does success without a raster.
    if (!dataset || check(dataset->CreateFullRaster(raster.out())) != S_OK || !raster)
        fail(E_FAIL, messageText(message::invalidRaster, {numberText(id)}));
    const Ref<ISpatialReference> reference = newReference(map_);
    const auto props = raster.query<IRasterProps>();
    // System, size and extent together lay the raster on the window, so that pixel (0, 0) is its
    // upper left cell. `shiftOf` and `placeFeatures` rely on this.
    check(props->put_SpatialReference(reference.get()));
    check(props->put_Width(columns));
    check(props->put_Height(rows));
    check(props->put_Extent(newEnvelope(window_->extent(), reference.get()).get()));
    check(raster->put_ResampleMethod(ResampleBilinear));
    return grayBand(Variant(raster), {.extractBand = extractBand});
}

void checkOptions(const Args& options) {
    // The result is dropped: the options are read here just so that wrong ones fail early.
    siftOptions(options);
    // Written as a negation so that NaN is refused as well. `dividedCount` divides by this factor.
    if (!(options.number("ResolutionFactor", 1.0) > 0)) fail(E_INVALIDARG, "\"ResolutionFactor\" must be above 0.");
}

// Searches `gray` as if it had `columns` x `rows` pixels. Sizes below 1 stand for its own size.
FeatureSet extractFeatures(const PixelSource& gray, const Args& options, int32_t columns, int32_t rows) {
    const GridGeometry grayGrid = gray.shape()->grid;
    if (columns < 1) columns = grayGrid.columns;
    if (rows < 1) rows = grayGrid.rows;
    // Source pixels for each searched one. If 4000 columns are searched as 1000, this is 4, and a
    // part of 256 columns from column 256 is read from 1024 source columns, starting at 1024.
    const double cellsAcross = double(grayGrid.columns) / columns, cellsDown = double(grayGrid.rows) / rows;
    const SiftOptions sift = siftOptions(options);
    // The search keeps a tile of the image as floats, the next octave in up to the same size, and some rows of each.
    const int64_t tilePixels = std::min(int64_t{columns} * rows, int64_t{sift.tileSide} * sift.tileSide);
    // Four bytes a pixel for the tile, up to four for the next octave and four for the rows. The
    // turn lasts until the search returns. Images smaller than a tile ask for less.
    const MemoryTurn turn(12 * tilePixels);
    return extractSift(
        columns, rows,
        [&](const CellWindow& part) {
            // At equal sizes the pixels are read one to one, without resampling.
            if (grayGrid.columns == columns && grayGrid.rows == rows) return readGray(gray, 1, part);
            return readGray(gray, 1,
                            {double(part.column) * cellsAcross, double(part.row) * cellsDown,
                             double(part.columns) * cellsAcross, double(part.rows) * cellsDown},
                            in32Bits(part.columns), in32Bits(part.rows));
        },
        sift);
}

// Fills `features`, and `gray` if the matching will compare pixels.
void MatchedImage::extract(const Args& options) {
    const auto source = pixels(options.flag("ExtractBand"));
    if (options.text("CorrelatorName", siftCorrelator) != harrisCorrelator) {
        features = extractFeatures(*source, options, columns, rows);
        // `matchImages` refines whenever both images have pixels, so they are kept just when this
        // is asked for. Without a window there is no common cell size that would make them
        // comparable.
        if (window_ && options.flag("Refine")) gray = readGray(*source, 1, {0, 0, columns, rows});
        return;
    }
    // Corners are always matched by their pixels, so these stay in memory along with the features.
    gray = readGray(*source, 1, {0, 0, columns, rows});
    features = extractCorners(gray, options);
}

// Tells whether the image shows the ground as in a mirror, in which case descriptors wouldn't
// match those of other images. An image in a window lies as the map does and needs no test.
bool MatchedImage::isMirrored() const {
    if (window_ || isWholePhoto()) return false;
    const double x = view_.columns() / 2, y = view_.rows() / 2;
    // The middle pixel and its neighbors to the right and below show how the axes run on the
    // ground.
    std::array<WKSPointZ, 3> places{{{x, y, noHeight}, {x + 1, y, noHeight}, {x, y + 1, noHeight}}};
    view_.toMap(places);
    const auto& [here, right, below] = places;
    // The sign of the cross product tells the turn from right to below. Normally right is (1, 0)
    // and below is (0, -1) on the map, which gives -1 > 0, so false; with below at (0, 1) it is 1
    // > 0. Rotation doesn't change the sign: right (0, 1) and below (1, 0) give 0 > 1.
    return (right.x - here.x) * (below.y - here.y) > (right.y - here.y) * (below.x - here.x);
}

// The upper left corner of the other window in cells of this one: with cells of 2 m, a window that
// starts 20 m further right and 10 m further down gives (10, 5). Both windows must have cells of
// the same size for this to be a shift of pixels.
Coord MatchedImage::shiftOf(const MatchedImage& other) const {
    if (!window_ || !other.window_) return {0, 0};
    return window_->cellsAt({other.window_->left, other.window_->top});
}

// Gives each feature its place on the map and in the image. The rows have the order of the
// features, and callers pair them by index.
std::vector<PointRow> MatchedImage::placeFeatures(std::span<const Feature> visibleFeatures) const {
    std::vector<WKSPointZ> imagePlaces, ground;
    for (const Feature& feature : visibleFeatures) {
        if (window_) {
            // Half a cell is added because features count from the middle of a pixel, but the
            // window from its edge.
            imagePlaces.push_back({window_->left + (feature.column + 0.5) * window_->cellWidth,
                                   window_->top - (feature.row + 0.5) * window_->cellHeight, noHeight});
        } else {
            // Scaling is done from the edges of pixels, hence the half that is added before and
            // taken off after. Column 10 of an image searched at 1000 columns instead of 4000 is
            // 10.5 * 4 - 0.5 = 41.5.
            imagePlaces.push_back({(feature.column + 0.5) * view_.columns() / columns - 0.5,
                                   (feature.row + 0.5) * view_.rows() / rows - 0.5, noHeight});
        }
    }
    // Kept for images in a window, whose places are on the map already; the next line overwrites
    // them with pixels.
    ground = imagePlaces;
    if (window_) view_.toPixels(imagePlaces);
    std::vector<WKSPointZ> groundPlaces = imagePlaces;  // only this transform tells heights
    for (WKSPointZ& p : groundPlaces) p.z = noHeight;
    view_.toMap(groundPlaces);
    // From here on `rows` is this list and no longer the height of the image.
    std::vector<PointRow> rows(visibleFeatures.size());
    for (size_t i = 0; i < visibleFeatures.size(); ++i) {
        PointRow& row = rows[i];
        const Coord at = view_.imageCoords({imagePlaces[i].x, imagePlaces[i].y});
        row = {.image = id,
               .point = -1,
               .place = groundPlaces[i],
               .v1 = at.x,
               .v2 = at.y,
               .scale = visibleFeatures[i].scale};
        // The way through the pixels and back may move a place a little, so x and y are set to
        // where the feature was found. The height from `toMap` stays.
        if (window_) {
            row.place.x = ground[i].x;
            row.place.y = ground[i].y;
        }
        row.feature = visibleFeatures[i].id;
    }
    return rows;
}

namespace {

// The matches must pass both tests, or none is kept: a pair of images is either believed or not.
// The second test isn't run if the first one fails.
std::vector<FeatureMatch> plausibleMatches(std::vector<FeatureMatch> matches, const Args& options) {
    if (!RemoveEpipolarOutliers(matches, options.number("CrossDistanceFactor", 0.0)) ||
        !CheckAffineScale(matches, options.number("ScaleRatioThreshold", 1.5), options.number("ScaleThreshold", 1.2)))
        matches.clear();
    return matches;
}

std::vector<FeatureMatch> refinedMatches(const MatchedImage& from, const MatchedImage& to, const Args& options) {
    // Counts of 0 or less mean 9.
    const int32_t bins = options.number("MatchPointBinCount", 9);
    // Matches of features show roughly how the images lie, and from them corners of the first
    // image are sought in the second. Similarity is a percentage there and a fraction here, so a
    // level of 70 becomes 0.7. The radius stays within 1 and 1000 pixels.
    std::vector<FeatureMatch> matches = expandMatches(
        matchesBy(from.features, to.features, options),
        extractCorners(from.gray, options, {.bins = bins > 0 ? bins : 9, .minWidth = 21}).features, from.gray, to.gray,
        {.minCorrelation = ParseSimilarityLevel(options.text("Similarity")) / 100.0,
         .searchRadius = std::clamp(options.number("SearchRadius", 64), 1, 1000)});
    // Photos from a frame camera obey one epipolar geometry on any ground. The tolerance is fixed
    // here and doesn't follow "EstimatorThreshold", which has been applied to the first matches.
    if (options.flag("FrameCamera")) keepObeying<EpipolarModel>(matches, placesOf(matches), 1.5, trueGeometry);
    return plausibleMatches(std::move(matches), options);
}

}  // namespace

// The way for features without pixels, used for stored or handed over features too.
std::vector<FeatureMatch> matchedFeatures(const FeatureSet& from, const FeatureSet& to, const Args& options,
                                          double photoWidth) {
    return plausibleMatches(matchesBy(from, to, options, photoWidth), options);
}

PairMatches matchImages(const MatchedImage& from, const MatchedImage& to, const Args& options) {
    // Things that stand still in photos aren't on the ground, such as a printed date or a part of the aircraft. They
    // would tie photos that share no ground.
    const double photoWidth = from.isWholePhoto() && to.isWholePhoto() ? from.columns : 0;
    // These three lists grow together; index i is the same match in each.
    std::vector<Feature> fromFeatures, toFeatures;
    std::vector<double> scores;
    std::vector<PlacePair> knownPairs;
    // Tie points with the same id in both images. Corners alone are matched with their help.
    for (const auto& [id, place] : from.knownPoints)
        if (const auto other = to.knownPoints.find(id); other != to.knownPoints.end())
            knownPairs.push_back({place, other->second});
    // Pixels in one image are of no use without those of the other.
    const bool hasPixels = !from.gray.pixels.empty() && !to.gray.pixels.empty();
    // Corners must be tested for first: their images have pixels as well and would otherwise be
    // refined like SIFT features.
    for (const FeatureMatch& match :
         from.features.correlator == harrisCorrelator
             ? matchCorners(from.features, knownPairs, from.gray, to.gray, from.shiftOf(to), options)
         : hasPixels ? refinedMatches(from, to, options)
                     : matchedFeatures(from.features, to.features, options, photoWidth)) {
        fromFeatures.push_back(match.from);
        toFeatures.push_back(match.to);
        scores.push_back(match.distance);
    }
    const std::vector<PointRow> a = from.placeFeatures(fromFeatures), b = to.placeFeatures(toFeatures);
    PairMatches pairMatches{from.id, to.id, {}};
    for (size_t i = 0; i < a.size(); ++i) {
        // One NaN or infinity makes the whole sum not finite, so a single test covers both sides.
        // The match is dropped as a whole, which keeps its two ends together.
        if (!std::isfinite(a[i].place.x + a[i].v1 + b[i].place.x + b[i].v1)) continue;  // beyond the horizon
        PairMatches::Match& match = pairMatches.matches.emplace_back(PairMatches::Match{a[i], b[i]});
        // Both ends carry the score, and `newMatchPoints` reads it from the first.
        match.from.score = match.to.score = scores[i];
    }
    return pairMatches;
}

namespace {

Ref<IImageFeaturePoint2> newFeaturePoint(const PointRow& row, ISpatialReference* map) {
    const auto point = create<IImageFeaturePoint2>(classes::ImageFeaturePoint);
    check(point->putref_Location(newPoint({row.place.x, row.place.y}, row.place.z, map).get()));
    check(point->PutImageCoords(row.v1, row.v2));
    // -1 stands for no id, and `rowOf` reads negative ids back as none.
    check(point->put_FeaturePointID(row.feature.value_or(-1)));
    check(point->put_Scale(row.scale));
    return point;
}

// The counterpart of `newFeaturePoint`. It fails for a point without a place, as no row can be
// made of it.
PointRow rowOf(IImageFeaturePoint* point, int32_t image) {
    PointRow row{.image = image, .point = -1};
    Ref<IPoint> location;
    if (point) check(point->get_Location(location.out()));
    // Starts as true, so that a null point and one without a location end in the same failure as
    // an empty location.
    VARIANT_BOOL empty = VARIANT_TRUE;
    if (location) check(location->get_IsEmpty(&empty));
    if (empty) fail(E_INVALIDARG, "Location is empty");
    check(location->QueryCoords(&row.place.x, &row.place.y));
    // A location without a height is no failure; NaN marks it.
    if (failed(location->get_Z(&row.place.z))) row.place.z = NAN;
    // Other points have no image coordinates, id or scale, and the row keeps its defaults for
    // them.
    if (const auto whole = queryAs<IImageFeaturePoint2>(point)) {
        check(whole->QueryImageCoords(&row.v1, &row.v2));
        int32_t feature = -1;
        check(whole->get_FeaturePointID(&feature));
        check(whole->get_Scale(&row.scale));
        if (feature >= 0) row.feature = feature;
        // The negated test finds NaN as well as DBL_MAX. If one coordinate is unusable both become
        // NaN, so that `featuresOf` can tell by the column alone.
        if (!(row.v1 < DBL_MAX && row.v2 < DBL_MAX)) row.v1 = row.v2 = NAN;
    }
    return row;
}

}  // namespace

// Places all features and hands them over with their descriptors, so that `featuresOf` can rebuild
// a set from the points.
Ref<IImageFeaturePoints> MatchedImage::points() const {
    const Ref<ISpatialReference> reference = newReference(map_);
    const auto featurePoints = create<IImageFeaturePoints>(classes::ImageFeaturePoints);
    const std::vector<PointRow> rows = placeFeatures(features.features);
    Box2 extent;
    if (window_) {
        extent = window_->extent();
    } else {
        // Without a window the extent is what the features span. Places beyond the horizon are
        // left out, or a single one would spoil it.
        for (const PointRow& row : rows)
            if (std::isfinite(row.place.x + row.place.y)) extent.add(Coord{row.place.x, row.place.y});
    }
    check(featurePoints->put_ImageID(id));
    if (!extent.isEmpty()) {
        check(featurePoints->putref_Extent(newEnvelope(extent, reference.get()).get()));
        // `this->rows` is the height of the image, as the local `rows` hides it.
        check(featurePoints->put_CellSize(newPnt(extent.width() / columns, extent.height() / this->rows).get()));
    }
    for (size_t i = 0; i < rows.size(); ++i) {
        // Skipped features leave no gap, so a point's index may differ from that of its feature.
        // Its id still tells the feature.
        if (!std::isfinite(rows[i].place.x + rows[i].v1)) continue;
        const auto point = newFeaturePoint(rows[i], reference.get());
        check(point->put_Signature(Variant(SafeArray::of(features.descriptor(i)))));
        check(featurePoints->Add(point.get()));
    }
    return featurePoints;
}

// Takes the native set if the points have one, and otherwise rebuilds it from the single points.
// Either way the id of a feature becomes its index, which `matchFeaturePoints` needs.
FeatureSet featuresOf(IImageFeaturePoints* points) {
    const auto whole = queryAs<IImageFeatures>(points);
    void* native = nullptr;
    if (whole) check(whole->get_NativeFeatures(&native));
    int32_t count = 0;
    if (native) {
        // This is a copy, so the new ids don't change the set that the points hold.
        FeatureSet set = *static_cast<const FeatureSet*>(native);
        for (Feature& feature : set.features) feature.id = count++;
        return set;
    }
    // Single points don't tell how they were found, so they are taken for SIFT features.
    FeatureSet set{siftCorrelator, {}, 0, {}};
    bool hasSensor = false;  // whether points have heights
    check(points->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        Ref<IImageFeaturePoint> point;
        Variant signature;
        check(points->get_Element(i, point.out()));
        if (!point) continue;
        check(point->get_Signature(signature.out()));
        const std::vector<uint8_t> descriptor = signature.list<uint8_t>();
        // The first descriptor sets the length. After one of 128 bytes, a point with 64 is
        // skipped, since descriptors lie end to end and must be equally long.
        if (descriptor.empty() || (set.descriptorLength > 0 && descriptor.size() != set.descriptorLength)) continue;
        const PointRow row = rowOf(point.get(), -1);
        hasSensor = hasSensor || isHeight(row.place.z);
        set.descriptorLength = descriptor.size();
        // The id is the index i and not the count of features kept, as skipped points would shift
        // it. The row is the negated v2, because image coordinates grow upwards and rows
        // downwards.
        set.features.push_back({i, row.v1, -row.v2, 0, static_cast<float>(row.scale)});
        set.descriptors.insert(set.descriptors.end(), descriptor.begin(), descriptor.end());
    }
    // An image that lies in a map has places on the map as its coordinates, and not pixels.
    for (Feature& feature : set.features) {
        // Needs its own loop, since a height in any point decides for all. With heights, the
        // coordinates above are pixels already, and just those that are NaN are asked for again.
        if (hasSensor && !std::isnan(feature.column)) continue;
        Ref<IImageFeaturePoint> point;
        check(points->get_Element(feature.id, point.out()));
        check(points->ToPixel(point.get(), &feature.column, &feature.row));
    }
    return set;
}

// Matches without any pairs still give an object with both ids.
Ref<IImageMatchPoints> newMatchPoints(const PairMatches& pairMatches, const SpatialReference& map) {
    const Ref<ISpatialReference> reference = newReference(map);
    const auto matchPoints = create<IImageMatchPoints>(classes::ImageMatchPoints);
    check(matchPoints->put_FromImageID(pairMatches.from));
    check(matchPoints->put_ToImageID(pairMatches.to));
    for (const auto& [from, to] : pairMatches.matches) {
        const auto match = create<IImageMatchPoint>(classes::ImageMatchPoint);
        check(match->putref_From(newFeaturePoint(from, reference.get()).get()));
        check(match->putref_To(newFeaturePoint(to, reference.get()).get()));
        // Both ends have the same score, whether from `matchImages` or `matchesOf`.
        check(match->put_Score(from.score));
        check(matchPoints->Add(match.get()));
    }
    return matchPoints;
}

// The way back from `newMatchPoints`. Null elements are skipped, but a match with an empty
// location makes the whole call fail in `rowOf`.
PairMatches matchesOf(IImageMatchPoints* points) {
    PairMatches pairMatches;
    int32_t count = 0;
    check(points->get_FromImageID(&pairMatches.from));
    check(points->get_ToImageID(&pairMatches.to));
    check(points->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        Ref<IImageMatchPoint> match;
        Ref<IImageFeaturePoint> from, to;
        double score = 0;
        check(points->get_Element(i, match.out()));
        if (!match) continue;
        check(match->get_From(from.out()));
        check(match->get_To(to.out()));
        check(match->get_Score(&score));
        pairMatches.matches.push_back({rowOf(from.get(), pairMatches.from), rowOf(to.get(), pairMatches.to)});
        // The object has one score for the match, while rows have one each.
        pairMatches.matches.back().from.score = pairMatches.matches.back().to.score = score;
    }
    return pairMatches;
}

}  // namespace vexa
