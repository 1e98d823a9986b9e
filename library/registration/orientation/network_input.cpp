/*
 * Turns a catalog and its tie points into the block of cameras, images, points and sights that an
 * adjustment works on. The constructor first reads the frame images and sorts them by camera, then
 * takes the usable tie points and keeps just the images and points that occur in them. Sorted
 * lists of IDs give each image and point its index in the block. Sights refer to these indexes, so
 * the lists must be complete and sorted before the first sight is added.
 */
#include "registration/orientation/network_input.h"

#include "platform/com/text.h"
#include "platform/core/progress.h"
#include "registration/base/apply_adjustment.h"
#include "registration/base/ground_units.h"
#include "registration/base/lens_terms.h"
#include "xform/through.h"

#include <algorithm>
#include <map>

namespace vexa {
namespace {

struct FrameImage {
    int32_t camera = 0;
    BlockImage image;
    PlaneXform interior;
};

}  // namespace

// The first image with a frame camera decides, with the centre of its footprint. A catalog without
// such an image falls back on its own reference.
SpatialReference mapOfCameras(const CatalogImages& images) {
    for (const CatalogImage& image : images)
        if (const auto dataset = image.dataset())
            if (const SensorView view(dataset.get()); view.frame())
                return measuringMap({view.map(), images.reference()}, extentOf(image.footprint).centre());
    return images.reference();
}

NetworkInput::NetworkInput(const Job& job, IUnknown* source, IQueryFilter* filter, const PointTable& tiePoints,
                           const std::function<bool(const PointRow&)>& takes) {
    RasterStatusHelper status(job.cancel);
    std::map<int32_t, FrameImage> frames;
    std::vector<Ref<IFrameXform5>> knownCameras;  // cameras without a name are told apart by their parameters
    const CatalogImages catalog(source, filter, CatalogImages::byName);
    status.FireStart(static_cast<int64_t>(catalog.size()));
    const SpatialReference map = mapOfCameras(catalog);
    for (const CatalogImage& image : catalog) {
        status.FireSteps();
        const auto dataset = image.dataset();
        if (!dataset) continue;
        // All views are opened with the same map, so that the centres of different images can be
        // compared.
        const SensorView view(dataset.get(), map);
        const auto frame = view.frame();
        const auto pose = view.pose();
        if (!frame || !pose) continue;

        // Compares the models from before any adjustment, as photos that were added later have no other.
        auto first = innerXform<IFrameXform5>(xformBeforeAdjustment(dataset.get()).get());
        if (!first) first = frame;
        // The size of the list stands for "no match yet". The number plus one becomes the ID of a
        // camera without a name, so the first camera met would be "1".
        size_t number = knownCameras.size();
        for (size_t i = 0; i < knownCameras.size(); ++i) {
            VARIANT_BOOL same = 0;
            if (knownCameras[i]->IsSameCamera(first.get(), &same) == S_OK && same) number = i;
        }
        if (number == knownCameras.size()) knownCameras.push_back(first);
        Bstr name;
        check(frame->get_CameraID(name.out()));
        const std::string id = name.str().empty() ? std::to_string(number + 1) : name.str();

        const Coord size = view.pixelSize();
        const double pixel = (size.x + size.y) / 2;
        int32_t polarity = -1;
        double f = 0;
        Ref<IPoint> principal;
        Ref<IGeodataXform> interior;
        check(frame->get_Polarity(&polarity));
        check(frame->get_FocalLength(&f));
        check(frame->get_PrincipalPoint(principal.out()));
        check(frame->get_InteriorOrientation(interior.out()));
        if (!(pixel > 0) || !(f > 0)) continue;
        // The same ID with the other polarity makes a second camera, because the sign of y belongs
        // to the camera.
        const double up = polarity > 0 ? 1 : -1;
        auto camera =
            std::ranges::find_if(cameras, [&](const Camera& one) { return equalNoCase(one.id, id) && one.up == up; });
        if (camera == cameras.end()) {
            // Both lists of cameras grow together, so one index serves for both. The first image
            // of a camera sets its focal length, principal point and pixel size for the images
            // that follow.
            block.cameras.push_back(BlockCamera::of({f, planeOf(principal.get()), termsOntoFilm(*frame)}, pixel, up));
            camera = cameras.insert(cameras.end(), {id, pixel, up});
        }
        const auto at = static_cast<int32_t>(camera - cameras.begin());
        frames[image.id] = {at, {at, pose->centre, lookingForward(pose->rotation)}, PlaneXform(interior.get())};
    }
    if (frames.empty()) fail(E_INVALIDARG, "No image of the catalog was taken by a frame camera.");

    std::vector<PointRow> rows;
    PointRow row;
    auto all = tiePoints.search({.where = "Type = 1 AND Status <> 0 AND ImageID > 0"});
    status.FireStart(static_cast<int64_t>(all.size()));
    for (; all.nextRecord(row); status.FireSteps())
        if (frames.contains(row.image) && std::isfinite(row.v1 + row.v2) && takes(row)) rows.push_back(row);
    for (const PointRow& one : rows) {
        images.push_back(one.image);
        points.push_back(one.point);
    }
    // Makes each ID unique and ascending, as the binary search in indexOf needs. IDs of 8, 3 and 8
    // become 3 and 8, with the indexes 0 and 1.
    for (std::vector<int32_t>* ids : {&images, &points}) {
        std::ranges::sort(*ids);
        ids->erase(std::ranges::unique(*ids).begin(), ids->end());
    }
    for (const int32_t id : images) block.images.push_back(frames[id].image);
    // NaN marks points that have no place yet.
    block.points.assign(points.size(), {NAN, NAN, NAN});
    for (const PointRow& point : rows) {
        const FrameImage& frame = frames[point.image];
        const Camera& camera = cameras[static_cast<size_t>(frame.camera)];
        std::array<Coord, 1> film{{{point.v1, point.v2}}};
        frame.interior.apply(TransformForward, film);
        // Film positions are divided by the pixel size, and y is turned by the camera's sign. With
        // a pixel of 0.006 and up = -1, (0.012, -0.006) becomes (2, 1).
        block.sights.push_back({imageOf(point.image),
                                pointOf(point.point),
                                {film[0].x / camera.pixel, camera.up * film[0].y / camera.pixel}});
    }
}

// Needs ascending IDs and returns -1 for one that is missing. In 3, 8, 12 the ID 8 gives 1, while
// 9 stops at 12, which differs, and gives -1.
int32_t NetworkInput::indexOf(const std::vector<int32_t>& ids, int32_t id) {
    const auto found = std::ranges::lower_bound(ids, id);
    return found != ids.end() && *found == id ? static_cast<int32_t>(found - ids.begin()) : -1;
}

}  // namespace vexa
