/*
 * Chooses images to set aside by three measures: overlap with other images, error in an
 * adjustment, and coverage by points or strip number. Each operation gathers image IDs first and
 * changes nothing while it does so, then hands the list to setAside, which looks for a
 * cancellation once more before it passes the IDs to the catalog. The overlap test depends on the
 * order of the images, since an excluded image no longer counts against the others.
 */
#include "command/args.h"
#include "platform/core/progress.h"
#include "registration/base/catalog_images.h"
#include "registration/base/overlaps.h"
#include "registration/base/solution_table.h"
#include "registration/orientation/operations.h"

#include <set>

namespace vexa {
namespace {

struct Covered {
    int32_t image = 0;
    double coverage = NAN;
    void fields(auto& a) { a("ImageID", image), a("Coverage", coverage); }
};
struct InStrip {
    int32_t image = 0;
    std::optional<int32_t> strip;
    void fields(auto& a) { a("ImageID", image), a("StripID", strip); }
};

std::vector<std::string> setAside(const Job& job, const CatalogImages& images, const std::vector<int32_t>& ids) {
    if (RasterStatusHelper(job.cancel).IsCancelled()) fail(E_CANCELLED);
    return images.setAside(ids);
}

}  // namespace

std::vector<std::string> excludeOverlapping(const Job& job, IUnknown* source, IQueryFilter* filter, double overlap) {
    const CatalogImages images(source, withoutSetAside(source, filter).get());
    // Without a field all priorities are 0, and size alone decides.
    const std::string field = job.args().text("Priority", "");
    std::vector<Shape> areas;
    std::vector<int32_t> priorities;
    for (const CatalogImage& image : images) {
        areas.push_back(image.footprint);
        const double priority = field.empty() ? 0 : numberOf(image.value(field));
        // Guards the cast, which is undefined outside the range of int32_t. NaN fails the
        // comparison too and becomes 0, while 2.9 becomes 2.
        priorities.push_back(std::fabs(priority) <= INT32_MAX ? static_cast<int32_t>(priority) : 0);
    }
    const Overlaps overlaps(areas);
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(images.size()));
    std::vector<bool> out(images.size());
    std::vector<int32_t> excludedImages;
    const auto exclude = [&](size_t i) { out[i] = true, excludedImages.push_back(images[i].id); };
    for (size_t a = 0; a < images.size(); ++a) {
        status.FireSteps();
        const double area = areaOf(areas[a]);
        // An excluded image mustn't push out others, and skipping it also keeps its ID from being
        // listed twice.
        if (out[a] || !(area > 0)) continue;
        for (const auto& [b, common, size] : overlaps.of(areas[a])) {
            if (b == a || out[b]) continue;
            const double other = areaOf(areas[b]);
            const int32_t priorityOfFirst = priorities[a], priorityOfSecond = priorities[b];
            // A larger number means a lower priority. Among equals the smaller image gives way,
            // and with equal areas the one with the higher ID, so that two identical images never
            // exclude each other.
            const bool isLess = priorityOfFirst > priorityOfSecond ||
                                (priorityOfFirst == priorityOfSecond &&
                                 (other > area || (other == area && images[b].id < images[a].id)));
            // The common area is compared with the image that stays. With equal priorities, areas
            // of 80 and 100, a common area of 75 and a limit of 0.7, the share is 0.75 and the
            // smaller image goes.
            if (size / other >= overlap && isLess) {
                exclude(a);
                break;
            }
            // Handles only a difference in priority. A tie that speaks against b is settled when b
            // has its own turn as the first image.
            if (size / area >= overlap && priorityOfFirst < priorityOfSecond) exclude(b);
        }
    }
    return setAside(job, images, excludedImages);
}

std::vector<std::string> excludePoorlyAdjusted(const Job& job, IUnknown* source, IQueryFilter* filter, double mostRMS,
                                               ITable* solution) {
    const CatalogImages images(source, filter);
    if (!solution) fail(E_INVALIDARG, "There is no solution.");
    std::vector<int32_t> excluded;
    // A negative error excludes an image like one that is too large, but NaN fails both
    // comparisons and keeps it.
    for (const auto& [image, rms] : errorsOfImages(solution))
        if (rms > mostRMS || rms < 0) excluded.push_back(image);
    return setAside(job, images, excluded);
}

std::vector<std::string> excludePoorlyCovered(const Job& job, IUnknown* source, IQueryFilter* filter,
                                              double leastCoverage, ITable* coverage, ITable* orientations) {
    const CatalogImages images(source, filter);
    // An image can fail both tests or have several rows; the set lists it once.
    std::set<int32_t> excludedImages;
    // A limit of 0 or less turns this test off, as does a table without the two fields. A coverage
    // of NaN isn't below the limit, so such an image stays.
    if (coverage && leastCoverage > 0)
        if (const Records<Covered> rows(coverage); rows.has("ImageID") && rows.has("Coverage"))
            for (const Covered& row : rows.allRecords())
                if (row.coverage < leastCoverage) excludedImages.insert(row.image);
    // A strip number of 0 or less excludes the image, while a null one says nothing and keeps it.
    if (orientations)
        if (const Records<InStrip> rows(orientations); rows.has("ImageID") && rows.has("StripID"))
            for (const InStrip& row : rows.allRecords())
                if (row.image > 0 && row.strip && *row.strip <= 0) excludedImages.insert(row.image);
    return setAside(job, images, {excludedImages.begin(), excludedImages.end()});
}

}  // namespace vexa
