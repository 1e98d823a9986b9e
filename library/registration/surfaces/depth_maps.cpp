/*
 * Writes a raster of distances between camera and ground beside the file of each photo, or removes
 * such rasters. computeDepthMaps() first collects the ground places of the adjusted points. For
 * each image it then joins them with the tie points by number, drops pairs that don't fit, and
 * lets save() interpolate the rest into two bands. Images that can't be measured are counted by
 * reason, and report() puts the counts into the error text, even on success. Both ways find the
 * rasters through depthMapOf(), so these must keep the same names.
 */
#include "command/dataset_lock.h"
#include "command/images_below.h"
#include "platform/com/activation.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/scratch.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/save_raster.h"
#include "registration/base/adjustment_options.h"
#include "registration/base/catalog_images.h"
#include "registration/base/point_surface.h"
#include "registration/base/point_table.h"
#include "registration/base/two_groups.h"
#include "registration/surfaces/operations.h"
#include "store/copy_file.h"

#include <map>
#include <unordered_map>
#include <unordered_set>

namespace vexa {
namespace {

std::string depthMapOf(const CatalogImage& image) {
    const Ref<IRasterDataset> dataset = image.dataset(), file = dataset ? imageBelow(dataset.get()) : nullptr;
    if (!file) return "";
    const std::string photo = completeName(file.get());
    // Images without a file of their own have no depth map.
    return photo.empty() || isComputedRaster(photo) ? "" : photo + ".dm";
}

// The straight distance, not the depth along the viewing axis. Heights have a unit of their own
// and are converted before they are combined with metres: 30 along the ground and 40 in height
// make 50.
double distanceBetween(const SpatialReference& map, const Vector3& camera, const WKSPointZ& ground, double heightUnit) {
    const double along = metresBetween(map, {camera[0], camera[1]}, {ground.x, ground.y});
    return std::hypot(along, (camera[2] - ground.z) * heightUnit);
}

void save(const std::vector<WKSPointZ>& samples, const SensorView& view, bool isLevel, const std::string& path,
          const Progress& progress) {
    const int32_t columns = view.columns(), rows = view.rows();
    std::vector<double> depths;
    for (const WKSPointZ& sample : samples) depths.push_back(sample.z);
    // Splits the depths into a near and a far group. Samples at the border itself count as near.
    const double border = TwoGroups(depths).border();
    std::vector<WKSPointZ> nearSamples, allSamples = samples;
    for (const WKSPointZ& sample : samples)
        if (sample.z <= border) nearSamples.push_back(sample);
    // Samples at the corners carry the second surface to the edges of the image. The near surface
    // doesn't get them.
    const std::vector<WKSPointZ> corners = cornersLike(samples, columns, rows);
    allSamples.insert(allSamples.end(), corners.begin(), corners.end());
    const auto surfaces = newArray();
    // The order of adding is the order of the bands: near samples first, then all of them.
    check(surfaces->Add(
        pointSurface(nearSamples, columns, rows, isLevel ? SurfaceNearDistance : SurfaceTriangles).get()));
    check(surfaces->Add(pointSurface(allSamples, columns, rows, SurfaceTriangles).get()));
    const auto arguments = create<IBandCompositeFunctionArguments>(classes::BandCompositeFunctionArguments);
    check(arguments->putref_Rasters(surfaces.get()));
    const auto bothBands = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(bothBands->Init(create<IUnknown>(classes::BandCompositeFunction).get(), arguments.get()));

    // A raster for cloud storage is written to a local folder first and then copied. The folder
    // belongs to `scratch`, which therefore has to live until the transfer is done.
    ScratchFileHelper scratch;
    const bool isRemote = IsCloudStorage(path);
    // The part from the last slash on keeps the slash, so it can follow the folder directly.
    const std::string local = isRemote ? scratch.makeFolder() + path.substr(path.find_last_of('/')) : path;
    const std::shared_ptr<const PixelSource> pixels = pixelsOf(bothBands.get()).source;
    saveRaster(*RasterSource::open(nameOf(pixels)), local, formatNamed("TIFF"),
               {.replace = true, .progress = progress});
    if (isRemote) transferFile(local, path, true);
}

// Tie points that were found anew since the adjustment have other numbers, which lead to places elsewhere in the image.
void dropMismatched(std::vector<WKSPointZ>& samples, const SensorView& view, std::vector<WKSPointZ> places,
                    double mostPixels) {
    view.toPixels(places);
    // places[i] is the ground of samples[i]. The iterator moves on for each sample, dropped or
    // not, or all later pairs would be shifted.
    auto shownAt = places.begin();
    std::erase_if(samples, [&](const WKSPointZ& sample) {
        const Coord pixel = view.pixelOf({sample.x, sample.y}), shown{shownAt->x, shownAt->y};
        ++shownAt;
        // Written as a negation so that a NaN distance, from a place the view can't compute, drops
        // the sample too.
        return !(std::hypot(shown.x - pixel.x, shown.y - pixel.y) < mostPixels);
    });
}

// Tells callers how many images got depths, and why others didn't. `leftOut` counts those by the reason.
void report(size_t imageCount, const std::map<std::string, size_t>& leftOut) {
    // With 10 images, 2 of them without a camera, the text says 8 of 10. Images whose existing map
    // was kept count among the 8. If none is left, the code is S_FALSE, which is still no failure.
    size_t measured = imageCount;
    std::string reasons;
    for (const auto& [reason, count] : leftOut) {
        measured -= count;
        reasons += (reasons.empty() ? " Left out: " : ", ") + std::to_string(count) + " " + reason;
    }
    if (!reasons.empty()) reasons += ".";
    setErrorText(measured > 0 ? S_OK : S_FALSE, std::to_string(measured) + " of " + std::to_string(imageCount) +
                                                    " images got depths beside them, as IMAGE.dm." + reasons);
}

}  // namespace

void computeDepthMaps(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* tiePoints, ITable* solutionPoints,
                      const std::string& text) {
    if (!tiePoints && !solutionPoints) return removeDepthMaps(job, source, filter);
    // One table without the other is an error, so that a forgotten argument doesn't remove files.
    if (!tiePoints || !solutionPoints)
        fail(E_INVALIDARG, "The tie points or the solution points are missing, of which depths are computed.");
    const CatalogImages images(source, filter);
    const PointTable tiePointTable(tiePoints, {"PointID", "V1", "V2"});
    const SolutionPointTable adjustedPoints(solutionPoints, {"ImageID", "PointID", "Status", "Residual"});
    const SpatialReference& map = adjustedPoints.table().schema().reference;
    const AdjustmentOptions options(text);
    double maxResidual = options.number("maxResidual", 5);
    // Values below 3, and NaN, practically switch the limit off. This also widens the tolerance
    // for mismatched points further down: 5 leads to 20 pixels there, 30 to 30, and 2 to 999.
    if (!(maxResidual >= 3)) maxResidual = 999;

    std::unordered_map<int32_t, WKSPointZ> ground;
    SolutionPointRow point;
    // These rows give the ground place of each point, once for all images. If a number occurs
    // twice, emplace() keeps the first place.
    for (auto rows = adjustedPoints.search(
             {.where = "ImageID = 0 AND PointID > 0 AND Status > 0 AND Residual < " + numberText(maxResidual)});
         rows.nextRecord(point);)
        ground.emplace(point.point, point.place);

    std::map<std::string, size_t> leftOut;
    cancellable([&] {
        RasterStatusHelper status(job.cancel);
        status.FireStart(static_cast<int64_t>(images.size()), messageText(message::computingDepthMap));
        // Returns why the image gets no depth map; null if it has one.
        const auto measure = [&](const CatalogImage& image) -> const char* {
            // The cheap tests come first: an image without a file, or with a map to be kept, never
            // needs its sensor opened.
            const std::string path = depthMapOf(image);
            if (path.empty()) return "without a file";
            if (options.is("skipExisting", "true") && files::exists(path)) return nullptr;
            const SensorView view(image.dataset().get(), map);
            const auto pose = view.pose();
            if (!pose) return "without a camera";
            // A point can have a good place on the ground and still be rejected in this one image.
            std::unordered_set<int32_t> rejectedPoints;
            for (const SolutionPointRow& row :
                 adjustedPoints.allRecords({.where = ofImage(image.id).where + " AND PointID > 0 AND Status = 0"}))
                rejectedPoints.insert(row.point);
            const double heightUnit = view.heightUnit();
            std::vector<WKSPointZ> samples, places;
            for (const PointRow& row : tiePointTable.allRecords({.where = ofImage(image.id).where + " AND Status > 0"}))
                if (const auto place = ground.find(row.point);
                    place != ground.end() && !rejectedPoints.contains(row.point))
                    if (const double depth = distanceBetween(map, pose->centre, place->second, heightUnit);
                        std::isfinite(depth + row.v1 + row.v2)) {
                        // The sum in the test above is finite only if the depth and both image
                        // coordinates are. Both lists grow together, because dropMismatched()
                        // pairs them by position.
                        samples.push_back({row.v1, row.v2, depth});
                        places.push_back(place->second);
                    }
            constexpr double usualError = 20;
            dropMismatched(samples, view, std::move(places), std::max(usualError, maxResidual));
            if (samples.size() < 4) return "with fewer than 4 points of the last adjustment";
            // The flag chooses how the near band is interpolated: by distance to near samples for
            // such tilts, else by triangles. The progress function returns false once the user
            // cancels, which ends the saving.
            save(samples, view, pose->tilt() > 85, path, [&](double) { return !status.IsCancelled(); });
            return nullptr;
        };
        for (const CatalogImage& image : images) {
            // Steps before measuring, so images that are left out count as progress as well.
            status.FireSteps();
            if (const char* const reason = measure(image)) ++leftOut[reason];
        }
    });
    report(images.size(), leftOut);
}

void removeDepthMaps(const Job& job, IUnknown* source, IQueryFilter* filter) {
    constexpr int32_t maxFailures = 9;  // failures after which the other photos are expected to fail as well
    const CatalogImages images(source, filter);
    std::string failures;
    int32_t count = 0;
    cancellable([&] {
        RasterStatusHelper status(job.cancel);
        status.FireStart(static_cast<int64_t>(images.size()), messageText(message::removingDepthMap));
        for (const CatalogImage& image : images) {
            status.FireSteps();
            const std::string path = depthMapOf(image);
            // A photo without a depth map is no failure; there is just nothing to remove.
            if (path.empty() || !files::exists(path)) continue;
            try {
                const auto old = create<IRasterDataset>(classes::RasterDataset);
                check(old->OpenFromFile(Bstr(path)));
                check(old.query<IDataset>()->Delete());
            } catch (const Failure& failure) {
                // One locked or broken file doesn't stop the others from being removed. The ninth
                // failure does, and its code is passed on with the texts of all nine.
                failures += "Failed to remove: " + path + " " + failure.text() + "\n";
                if (++count == maxFailures) fail(failure.code(), failures);
            }
        }
    });
    // With one to eight failures, the loop has tried all images, and the caller still gets an
    // error that lists what is left.
    if (count > 0) fail(E_FAIL, failures);
}

}  // namespace vexa
