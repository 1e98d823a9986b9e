// Computes how much images have in common.
#include "command/commander.h"
#include "matching/feature_stream.h"
#include "matching/match_features.h"
#include "platform/com/text.h"
#include "platform/core/in_order.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/geometry/shape_algebra.h"
#include "registration/base/catalog_images.h"
#include "registration/base/point_table.h"
#include "registration/base/registration_tables.h"
#include "registration/pairs/operations.h"
#include "registration/tie_points/stored_features.h"

#include <map>
#include <set>

namespace vexa {
namespace {

// `computeImageSimilarity` and `computeAllImageSimilarity` compare both names without regard to
// case. For any other name the first returns null, while the second fails.
constexpr auto byTiePoints = "TiePoints", byFeatures = "BrutalForceMatching";

using Similarities = std::map<int32_t, std::map<int32_t, double>>;
// Nests one set per image in an outer set, with ids as text for the keys: the value 0.4 for images
// 5 and 7 ends up under "5", then "7". An image whose inner map is empty still gets a set, which
// is empty too. No images at all give null, which callers take as "nothing found".
Ref<IPropertySet> setOf(const Similarities& found) {
    if (found.empty()) return nullptr;
    const auto setsByImage = newPropertySet();
    for (const auto& [image, others] : found) {
        const auto own = newPropertySet();
        for (const auto& [other, value] : others) setProperty(own.get(), numberText(other), value);
        setProperty(setsByImage.get(), numberText(image), Variant(own));
    }
    return setsByImage;
}

// The points that each image sees, by their ids.
std::map<int32_t, std::vector<int32_t>> pointsOfImages(const Job& job, const std::string& whereClause) {
    const auto table = tableFrom(job.args().value("TiePoints").object().get());
    if (!table) fail(E_INVALIDARG, "\"TiePoints\" is no table of points.");
    const PointTable points(table.get(), {"ImageID", "PointID"});
    RasterStatusHelper status(job.cancel);
    std::map<int32_t, std::vector<int32_t>> pointsByImage;
    PointRow row;
    auto rows = points.search({.where = whereClause});
    status.FireStart(static_cast<int64_t>(rows.size()), messageText(message::computingSimilarity));
    while (rows.nextRecord(row)) {
        status.FireSteps();
        // Ids of zero or below stand for no image or no point here. An image that has only such
        // rows gets no entry, and a point that is listed twice stays in the list twice.
        if (row.image > 0 && row.point > 0) pointsByImage[row.image].push_back(row.point);
    }
    return pointsByImage;
}

struct ImageFeatures {
    int32_t id = 0;
    double area = 0;  // in pixels
    FeatureSet features;
};
// Checks the table once on construction, then looks up one image per call of `of`. Every call runs
// a query and reads the features anew, so callers keep what they need more than once.
class FeaturesOfImages {
public:
    explicit FeaturesOfImages(const Job& job) : maxFeatures_(job.args().number("MaxFeaturePointCount", 128)) {
        const auto table = tableFrom(job.args().value("NativeFeaturePoints").object().get());
        if (!table || !isNativeFeatureTable(table.get()))
            fail(E_INVALIDARG, "\"NativeFeaturePoints\" is no table of the features of whole images.");
        rows_.emplace(table.get());
    }
    std::optional<ImageFeatures> of(int32_t id) const {
        const auto row = rows_->firstRecord({.where = "ImageID = " + numberText(id) + " AND PointCount > 0"});
        // `likeness` divides by the area, so an image without a positive size counts as one
        // without features.
        if (!row || row->columns < 1 || row->rows < 1) return std::nullopt;
        // The cast comes before the product. An image of 60,000 by 40,000 pixels has 2,400,000,000
        // of them, more than a signed 32-bit integer holds.
        return ImageFeatures{id, static_cast<double>(row->columns) * row->rows,
                             ReadFeaturePoints(row->data, maxFeatures_)};
    }

private:
    const int32_t maxFeatures_;  // features of each image; 0 or below: all
    std::optional<Records<NativeFeatureRow>> rows_;
};

// The share of both images that lies between the features that they have in common. Nothing when these are fewer than
// four.
std::optional<double> likeness(const ImageFeatures& a, const ImageFeatures& b) {
    const std::vector<FeatureMatch> matches = matchFeatures(a.features, b.features);
    if (matches.size() < 4) return std::nullopt;
    // Each hull lies in the pixels of its own image, so the two need no common map coordinates.
    Shape firstHull, secondHull;
    firstHull.kind = secondHull.kind = ShapeKind::multipoint;
    for (const FeatureMatch& match : matches) {
        firstHull.points.push_back({match.from.column, match.from.row});
        secondHull.points.push_back({match.to.column, match.to.row});
    }
    // The smaller share counts. Hulls over 30 of 100 pixels in one image and 50 of 200 in the
    // other give 0.3 and 0.25, hence 0.25. A small image inside a large one therefore doesn't pass
    // for a near copy of it.
    return std::min(areaOf(convexHullOf(firstHull)) / a.area, areaOf(convexHullOf(secondHull)) / b.area);
}

// A clause among the arguments replaces the one in the parameters before the job is evaluated. A
// missing OID becomes 0, which the tie point method ignores and the feature method rejects. A null
// result is reported as S_FALSE and leaves `result` untouched.
HRESULT computeByCommand(const Args& args, Variant& result) {
    args.required("Parameters");
    const Job job({}, args.object<IPropertySet>("Parameters"), nullptr);
    if (args.has("WhereClause")) setProperty(job.parameters.get(), "WhereClause", args.text("WhereClause"));
    const auto found = computeImageSimilarity(job, args.number("OID", 0));
    if (found) result = Variant(found);
    return found ? S_OK : S_FALSE;
}
CommandHandler computing{"ComputeImageSimilarity", &computeByCommand, "Parameters [WhereClause Raster OID:number]"};

}  // namespace

// The result's shape depends on the method. Tie points give an array of point ids for each image,
// and `id` plays no part. Features give the likeness of image `id` to each of the others, nested
// as `setOf` does it.
Ref<IPropertySet> computeImageSimilarity(const Job& job, int32_t id) {
    const std::string method = job.args().text("Method");
    if (equalNoCase(method, byTiePoints)) {
        const std::string where = job.args().text("WhereClause");
        if (where.size() < 2) fail(E_INVALIDARG, "\"WhereClause\" must tell which points are meant.");
        const auto points = pointsOfImages(job, where);
        const auto all = newPropertySet();
        for (const auto& [image, ids] : points) setProperty(all.get(), numberText(image), Variant(newLongArray(ids)));
        return points.empty() ? nullptr : all;
    }
    if (!equalNoCase(method, byFeatures)) return nullptr;
    const auto otherImages = job.args().object<ILongArray>("OtherOIDs");
    if (id < 1 || !otherImages)
        fail(E_INVALIDARG,
             "The id of the image is missing, or \"OtherOIDs\", which names the images to compare it with.");
    const FeaturesOfImages images(job);
    // Read once, ahead of the loop, since each comparison needs them. Without them there is
    // nothing to compare.
    const auto ownFeatures = images.of(id);
    if (!ownFeatures) return nullptr;
    RasterStatusHelper status(job.cancel);
    Similarities similarities;
    for (const int32_t other : valuesOf(otherImages.get())) {
        if (status.IsCancelled()) fail(E_ABORT);
        // An image without stored features, or with too few matches, is left out instead of being
        // listed with 0.
        if (const auto image = images.of(other))
            if (const auto value = likeness(*ownFeatures, *image)) similarities[id][other] = *value;
    }
    return setOf(similarities);
}

// With tie points, the images come from the rows of the table and each pair is stored in both
// directions. With features, they come from the catalog and a pair is stored once, under the image
// that comes earlier there.
Ref<IPropertySet> computeAllImageSimilarity(const Job& job, IUnknown* catalog, IQueryFilter* filter) {
    const CatalogImages images(catalog, filter);
    const std::string method = job.args().text("Method");
    const bool isByFeatures = equalNoCase(method, byFeatures);
    if (!isByFeatures && !equalNoCase(method, byTiePoints))
        fail(E_INVALIDARG, "Unsupported method for computing image similarity.");
    if (images.size() == 0) return nullptr;
    Similarities similarities;
    if (!isByFeatures) {
        // An image that lists a point twice has seen it once.
        std::map<int32_t, std::set<int32_t>> seenBy;
        for (const auto& [image, points] : pointsOfImages(job, "ImageID > 0 AND Status > 0"))
            for (const int32_t point : points) seenBy[point].insert(image);
        // Counts the different points of each image, the divisor for its shares further down.
        std::map<int32_t, double> pointCounts;
        RasterStatusHelper status(job.cancel);
        status.FireStart(static_cast<int64_t>(seenBy.size()), messageText(message::computingSimilarity));
        for (const auto& [point, some] : seenBy) {
            status.FireSteps();
            for (const int32_t image : some) {
                ++pointCounts[image];
                // Each ordered pair of images that see this point gains one. The `else` branch
                // only creates the entry, so that an image that shares no point with another still
                // appears, with an empty set.
                for (const int32_t other : some)
                    if (other != image) ++similarities[image][other];
                    else similarities[image];
            }
        }
        // Counts become shares of the image's own points, so the directions can differ. If image 1
        // sees four points and image 2 sees just two of these, 1 to 2 is 2 / 4 = 0.5 and 2 to 1 is
        // 2 / 2 = 1. The divisor is at least 1, as both maps get their keys in the same loop.
        for (auto& [image, others] : similarities)
            for (auto& [other, value] : others) value /= pointCounts[image];
        return setOf(similarities);
    }
    const FeaturesOfImages stored(job);
    // All features stay in memory, because an image takes part in many pairs and would otherwise
    // be read again for each.
    std::vector<ImageFeatures> allFeatures;
    for (const CatalogImage& image : images)
        if (auto features = stored.of(image.id)) allFeatures.push_back(std::move(*features));
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(allFeatures.size()), messageText(message::computingSimilarity));
    // The lower limit of 1 keeps a thread count of zero from wrapping round to a huge unsigned
    // number. The first function only reads `allFeatures` and fills a map of its own; writing to
    // `similarities` is left to the second.
    inOrder(
        allFeatures.size(), static_cast<size_t>(std::max(job.threads, 1) - 1),
        [&](size_t i) {
            std::map<int32_t, double> likely;
            // Starting behind `i` compares each pair once: three images give 0-1, 0-2 and 1-2. The
            // last image has no partner left, and its empty map is dropped below.
            for (size_t k = i + 1; k < allFeatures.size(); ++k)
                if (const auto value = likeness(allFeatures[i], allFeatures[k])) likely[allFeatures[k].id] = *value;
            return likely;
        },
        [&](size_t i, std::map<int32_t, double> likely) {
            if (!likely.empty()) similarities[allFeatures[i].id] = std::move(likely);
            if (status.IsCancelled()) fail(E_ABORT);
            status.FireSteps();
        });
    return setOf(similarities);
}

}  // namespace vexa
