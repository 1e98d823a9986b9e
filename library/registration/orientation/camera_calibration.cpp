/*
 * Calibrates the cameras of a block of images from their tie points and writes the resulting lens
 * values into the orientation table, one row for each image. The input is read into a block, a
 * free network is built to place the images, and an adjustment then settles the camera parameters.
 * The table is changed only after all computing is done, so a failure or a cancel before that
 * leaves its rows as they were.
 */
#include "adjustment_engine/blunders.h"
#include "adjustment_engine/calibration.h"
#include "registration/orientation/free_network.h"
#include "registration/orientation/operations.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"

#include <algorithm>

namespace vexa {
namespace {

// One row of the orientation table. The order of the members matters, since lensOf fills them by
// position.
struct Lens {
    int32_t image = 0;
    std::string camera;
    double k0 = NAN, k1 = NAN, k2 = NAN, p0 = NAN, p1 = NAN, x = NAN, y = NAN, focalLength = NAN;
    void fields(auto& a) {
        a("ImageID", image);
        a("CameraID", camera);
        a("K0", k0);
        a("K1", k1);
        a("K2", k2);
        a("P0", p0);
        a("P1", p1);
        a("PrincipalX", x);
        a("PrincipalY", y);
        a("FocalLength", focalLength);
    }
};

// K0 takes k[1], not k[0], which has no column here; the others follow in order up to P1 from
// k[5]. The focal length is rounded to single precision before it is stored.
Lens lensOf(int32_t image, const std::string& camera, const FilmCamera& film) {
    const auto& k = film.lens;
    return {image,
            camera,
            k[1],
            k[2],
            k[3],
            k[4],
            k[5],
            film.principalPoint.x,
            film.principalPoint.y,
            static_cast<float>(film.focalLength)};
}

}  // namespace

HRESULT calibrateCameras(const Job& job, IUnknown* source, int32_t mode, IQueryFilter* filter, IUnknown* tiePoints,
                         IUnknown* orientations) {
    Records<Lens> table(
        orientations, {"ImageID", "CameraID", "K0", "K1", "K2", "P0", "P1", "PrincipalX", "PrincipalY", "FocalLength"});
    if (mode == 0 && table.table().count({.where = ofImages}) == 0) return reportNothingDone(withoutRows);
    NetworkInput input(job, source, filter, PointTable(tiePoints, {"ImageID", "PointID", "V1", "V2", "Type", "Status"}),
                       [](const PointRow&) { return true; });
    if (mode != 0) return S_OK;
    Block& block = input.block;

    const std::vector<BundleOptions::Freedom> freedom = withoutLens(block);
    std::string unsettledParts;
    // When no camera has anything to free, the network is skipped and the rows below receive the
    // cameras as they were read.
    if (std::ranges::any_of(freedom, [](const auto& camera) { return camera != BundleOptions::Freedom{}; })) {
        // Copied before the network is built, because that step may change the cameras, and needed
        // twice later: as the starting point of the calibration and as the values to fall back on.
        const std::vector<BlockCamera> originalCameras = block.cameras;
        if (buildNetwork(job, block, message::calibratingCameras, freedom) < 4)
            return reportNothingDone("The images don't share enough points: no network came of them.");
        // Parameters that the images don't determine get their old values back.
        BundleOptions options{.cameras = freedom};
        // Each placed image hands its centre from the network to the adjustment, tied to it by its
        // index in the block; images without a place are left out.
        for (size_t i = 0; i < block.images.size(); ++i)
            if (block.images[i].isPlaced)
                options.centres.push_back({static_cast<int32_t>(i), block.images[i].centre, {1, 1, 1}});
        options.checkpoint = checkpointOf(job, message::calibratingCameras);
        block.cameras = originalCameras;
        for (const auto& [camera, part] : calibrate(block, options, originalCameras))
            unsettledParts += "The images don't settle the " + std::string(part) + " of camera " +
                              input.cameras[camera].id + ", which stays as it was. ";
        adjustAndJudge(block, options);
    }

    // The last look at the cancel flag, as the loop that writes the rows doesn't check it.
    if (RasterStatusHelper(job.cancel).IsCancelled()) fail(E_CANCELLED);
    TableChange transaction(table);
    Lens row;
    for (auto rows = table.search({.where = ofImages}); rows.nextRecord(row);) {
        const int32_t at = input.imageOf(row.image);
        // Rows of images that aren't in the input keep their values.
        if (at < 0) continue;
        // Images may share a camera, and then their rows get the same lens.
        const auto camera = static_cast<size_t>(block.images[static_cast<size_t>(at)].camera);
        const auto& [name, pixel, up] = input.cameras[camera];
        table.update(rows.id(), lensOf(row.image, name, block.cameras[camera].onFilm(pixel, up)));
    }
    transaction.commit();
    // The result is still a success; the text only tells the caller which parts kept their old
    // values.
    if (!unsettledParts.empty()) setErrorText(S_OK, unsettledParts);
    return S_OK;
}

}  // namespace vexa
