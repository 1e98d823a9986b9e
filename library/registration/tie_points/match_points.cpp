// Finds and matches features, for a raster, a pair of images or a block.
#include <vexa/raster.h>

#include "matching/feature_stream.h"
#include "matching/gray_image.h"
#include "matching/sift.h"
#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/pack.h"
#include "platform/core/progress.h"
#include "platform/core/shared_folder.h"
#include "platform/core/trace.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "registration/base/gray_band.h"
#include "registration/base/registration_tables.h"
#include "registration/tie_points/harris_correlator.h"
#include "registration/tie_points/matched_image.h"
#include "registration/tie_points/operations.h"
#include "registration/tie_points/stored_features.h"

namespace vexa {
namespace {

// Reads the features of an image from a table, in the image's own pixels.
void readNative(Records<NativeFeatureRow>& table, MatchedImage& image) {
    // An image without a row is a failure, which `computeMatchPoints` notes as unreadable. A row
    // without features just leaves the image empty, and it is passed over without a note.
    const auto row = table.firstRecord({.where = "ImageID = " + numberText(image.id)});
    if (!row) fail(E_FAIL, "The table of features that is used doesn't have it.");
    if (row->count < 1 || row->columns < 1 || row->rows < 1) return;
    // The size must come from the row too: `placeFeatures` scales the places of features by it,
    // and they were found at this size.
    image.columns = row->columns;
    image.rows = row->rows;
    image.features = ReadFeaturePoints(row->data);
}

// The tie points in a table that an image shows in a part of the map.
std::map<int32_t, Coord> tiesIn(const PointTable& table, int32_t image, const GridGeometry& window,
                                const SpatialReference& map) {
    const SpatialReference& own = table.table().schema().reference;
    // If either system is unknown, the table's own one stands on both sides, and coordinates are
    // used as they are.
    const Projection projection(map.isKnown() && own.isKnown() ? map : own, own);
    std::map<int32_t, Coord> ties;
    // The window goes into the table's system to choose rows, and the chosen places come back by
    // the reverse transform.
    for (const PointRow& row : table.allRecords({.where = ofImage(image).where + " AND Status > 0",
                               .area = projected(polygonOf(window.extent()), projection)})) {
        const Coord cell = window.cellsAt(projection.apply({row.place.x, row.place.y}, TransformReverse));
        // Features count from the middle of a pixel, cells from its edge: the middle of the first
        // cell is 0.5 in cells and 0 here. If a point has several rows, the first one stays.
        ties.try_emplace(row.point, Coord{cell.x - 0.5, cell.y - 0.5});
    }
    return ties;
}

}  // namespace

// Searches the whole raster at its own size. The answer is null if nothing is found, so callers
// must test it.
Ref<IImageFeaturePoints> extractFeaturePoints(const Job& job, IRaster* raster) {
    if (!raster) fail(E_INVALIDARG, "There is no raster.");
    const auto gray = grayBand(Variant(Ref(raster)), {.extractBand = job.args().flag("ExtractBand")});
    const GridGeometry grid = gray->shape()->grid;
    // The set has an owner here until the COM object takes it, so that a failure in between frees
    // it.
    auto featureSet = std::make_unique<FeatureSet>(
        job.correlator == harrisCorrelator
            ? extractCorners(readGray(*gray, 1, {0, 0, grid.columns, grid.rows}), job.args())
            : extractFeatures(*gray, job.args()));
    if (featureSet->features.empty()) return nullptr;
    const auto points = create<IImageFeaturePoints>(classes::ImageFeaturePoints);
    const auto features = points.query<IImageFeatures>();
    check(features->Init(raster));
    // The transform is prepared while the raster is still attached, thus before `Reset`.
    check(features->PrepareSensorXform());
    // The set goes over as a plain pointer. `featuresOf` casts it back to a `FeatureSet`, so
    // nothing of another type may be put here.
    check(features->putref_NativeFeatures(featureSet.release()));
    check(features->Reset());  // the features no longer need the raster
    return points;
}

// Answers with one image's features in the form of a table row. The size goes along with the data,
// because places in it mean nothing without the size at which they were found.
Ref<IPropertySet> extractNativeFeatures(const Job& job, IUnknown* dataset, int32_t id) {
    if (!job.usesNativeFeatures() || id < 0)
        fail(E_INVALIDARG, "Features of whole images are found by \"SIFT\", with one block an image.");
    // Wrong options fail here, before the image is opened.
    checkOptions(job.args());
    // No map is given, as the answer holds places in pixels and none on the ground.
    MatchedImage image(id, dataset, {}, job.args().number("ResolutionFactor", 1.0));
    image.extract(job.args());
    const Ref<IPropertySet> answer = newPropertySet();
    setProperty(answer.get(), "OID", id);
    setProperty(answer.get(), "Cols", image.columns);
    setProperty(answer.get(), "Rows", image.rows);
    setProperty(answer.get(), "PointCount", static_cast<int32_t>(image.features.features.size()));
    setProperty(answer.get(), "Data", Variant(newBlobStream(WriteFeaturePoints(image.features))));
    return answer;
}

// Matches by descriptors alone, as there are no pixels to compare. The elements of both sets are
// used again in the matches, and not rebuilt.
Ref<IImageMatchPoints> matchFeaturePoints(const Job& job, IImageFeaturePoints* firstPoints,
                                          IImageFeaturePoints* secondPoints) {
    if (!firstPoints || !secondPoints) fail(E_INVALIDARG, "Two sets of features are matched.");
    const std::vector<FeatureMatch> featureMatches =
        matchedFeatures(featuresOf(firstPoints), featuresOf(secondPoints), job.args());
    const auto matches = create<IImageMatchPoints>(classes::ImageMatchPoints);
    int32_t id = -1;
    check(firstPoints->get_ImageID(&id));
    check(matches->put_FromImageID(id));
    check(secondPoints->get_ImageID(&id));
    check(matches->put_ToImageID(id));
    for (const FeatureMatch& featureMatch : featureMatches) {
        Ref<IImageFeaturePoint> from, to;
        // `featuresOf` sets the id of a feature to its index in the set, which is why it can be
        // used to get the element.
        check(firstPoints->get_Element(featureMatch.from.id, from.out()));
        check(secondPoints->get_Element(featureMatch.to.id, to.out()));
        const auto match = create<IImageMatchPoint>(classes::ImageMatchPoint);
        check(match->putref_From(from.get()));
        check(match->putref_To(to.get()));
        check(match->put_Score(featureMatch.distance));
        check(matches->Add(match.get()));
    }
    return matches;
}

// Matches the first image with each of the others, but not the others with one another. Images
// that fail are noted and passed over; if the first one gives no features, the list of matches
// stays empty.
FoundPoints computeMatchPoints(const Job& job, const std::vector<Ref<IUnknown>>& datasets, IEnvelope* extent,
                               const std::vector<int32_t>& ids, bool wantsFeatures) {
    if (datasets.size() < 2 || !extent) fail(E_INVALIDARG, "Two images and an extent are needed at least.");
    if (!ids.empty() && ids.size() != datasets.size()) fail(E_INVALIDARG, "Each image needs one id.");
    const Trace trace(100, "ImageRegistration.ComputeMatchPoints", [&] {
        return "Compute match points between the primary image (IID = " + numberText(ids.empty() ? 0 : ids[0]) +
               ") and other " + std::to_string(datasets.size() - 1) + " images.";
    });
    // This must come before the arguments are taken from the job, because `MatchedImage::extract`
    // chooses its search by this name.
    setProperty(job.parameters.get(), "CorrelatorName", job.correlator);
    const Args args = job.args();
    // Checked before the images, or else a wrong option would be caught for each of them and
    // reported as an unreadable image.
    checkOptions(args);
    const auto columns = args.number("nColumns", job.sampleBlockSize), rows = args.number("nRows", job.sampleBlockSize);
    // The division tests the product without overflow: for 50000 columns the limit is 42949 rows,
    // so 50000 x 50000 is refused. Columns are tested first, which keeps 0 out of the divisor.
    if (columns < 1 || rows < 1 || rows > INT32_MAX / columns)
        fail(E_INVALIDARG, "The block has no columns or rows, or too many.");
    Ref<ISpatialReference> reference;
    check(extent->get_SpatialReference(reference.out()));
    const SpatialReference map = systemOf(reference.get());
    const GridGeometry window = GridGeometry::divided(boxOf(extent), columns, rows);
    // Refining needs pixels, and `extract` keeps them for SIFT only if the image has a window. So
    // "Refine" rules out native features.
    const bool isNative = job.usesNativeFeatures() && args.flag("ExtractNativeFeatures") && !args.flag("Refine");
    std::optional<Records<NativeFeatureRow>> storedFeatures;
    if (const auto table = tableFrom(args.value("NativeFeaturePoints").object().get()); table && isNative)
        storedFeatures.emplace(table.get());

    std::optional<PointTable> initial;
    // Known tie points are read for Harris corners alone, since `matchCorners` is what uses them.
    if (const auto table = tableFrom(args.value("TiePoints").object().get());
        table && job.correlator == harrisCorrelator)
        initial.emplace(table.get(), std::initializer_list<const char*>{"ImageID", "PointID", "Status"});

    FoundPoints result{newArray(), wantsFeatures ? newArray() : nullptr, nullptr};
    const auto windowOf = [&](size_t i) {
        // The first image is always seen through the block. With several blocks the others are
        // too.
        if (i == 0 || job.sampleBlockCount > 1) return window;
        Ref<IEnvelope> place;  // the whole image, in cells of the same size
        check(datasets[i].query<IGeoDataset>()->get_Extent(place.out()));
        const Box2 box = boxIn(place.get(), reference.get());
        GridGeometry fullGrid = GridGeometry::fitted(box, window.cellWidth, window.cellHeight);
        // Refining keeps the pixels in memory, so that only the middle of a much larger image is used.
        if (args.flag("Refine") && double(fullGrid.columns) * fullGrid.rows > 4.0 * columns * rows) {
            // Moves the corner by half of the surplus: with 5000 columns and a block of 1000, the
            // left edge goes 2000 cells to the right. A side shorter than the block gives a
            // negative shift, which centers it as well. The top goes down, as y grows upwards on
            // the map.
            fullGrid.left += (fullGrid.columns - columns) / 2 * fullGrid.cellWidth;
            fullGrid.top -= (fullGrid.rows - rows) / 2 * fullGrid.cellHeight;
            fullGrid.columns = columns;
            fullGrid.rows = rows;
        }
        return fullGrid;
    };
    // Gives the image ready to be matched, or nothing if it has no features or can't be read.
    const auto imageAt = [&](size_t i) -> std::optional<MatchedImage> {
        const int32_t id = ids.empty() ? -1 : ids[i];
        try {
            auto image = isNative ? MatchedImage(id, datasets[i].get(), map, args.number("ResolutionFactor", 1.0))
                                  : MatchedImage(id, datasets[i].get(), map, windowOf(i));
            if (storedFeatures) readNative(*storedFeatures, image);
            else image.extract(args);
            // Descriptors are mirrored before `points()` copies them, so that the delivered
            // features are those that are matched.
            if (image.isMirrored()) mirrorDescriptors(image.features);
            // The same window as for the pixels, so that known places and features count from the
            // same corner.
            if (initial) image.knownPoints = tiesIn(*initial, id, windowOf(i), map);
            if (image.features.features.empty()) return std::nullopt;
            if (result.features) check(result.features->Add(image.points().get()));
            return image;
        } catch (const Failure& failure) {
            // These failures concern the whole call and go on to the caller. Others cost no more
            // than this image.
            if (failure.code() == E_CANCELLED || failure.code() == E_ABORT || helpsAnotherMachine()) throw;
            // Made at the first failure, so that null means that all went well.
            if (!result.unreadable) result.unreadable = newPropertySet();
            setProperty(result.unreadable.get(), numberText(id), failure.text());
            return std::nullopt;
        }
    };

    RasterStatusHelper status;
    const std::optional<MatchedImage> primary = imageAt(0);
    for (size_t i = 1; i < datasets.size() && primary; ++i) {
        if (status.IsCancelled()) fail(E_CANCELLED);
        // Lives for one turn of the loop, which keeps the pixels of at most two images in memory.
        const std::optional<MatchedImage> other = imageAt(i);
        if (!other) continue;
        // A reference has the id 0 and comes second, as matches with it tell the place on the ground.
        const PairMatches pair =
            primary->id == 0 ? matchImages(*other, *primary, args) : matchImages(*primary, *other, args);
        // A pair without matches is added too, with its two ids.
        check(result.matches->Add(newMatchPoints(pair, map).get()));
    }
    return result;
}

}  // namespace vexa
