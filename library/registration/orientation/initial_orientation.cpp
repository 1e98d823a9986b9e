/*
 * Estimates how images lay from their shared points alone, then writes angles and positions into
 * the rows of a table of orientations. The network is built in a frame of its own, fitted to the
 * recorded places and, in one mode, adjusted again with these places as observations. The recorded
 * images are copied before the block changes, and the later steps match the two by index, so the
 * block must keep its order of images. A separate check fails on the first frame image that still
 * has no orientation.
 */
#include "platform/core/progress.h"
#include "registration/orientation/free_network.h"
#include "registration/orientation/operations.h"
#include "platform/core/messages.h"

namespace vexa {
namespace {

struct Found {
    int32_t image = 0;
    double kappa = NAN, phi = NAN, omega = NAN, x = NAN, y = NAN, z = NAN;
    void fields(auto& a) {
        a("ImageID", image);
        a("Kappa", kappa);
        a("Phi", phi);
        a("Omega", omega);
        a("PerspectiveX", x);
        a("PerspectiveY", y);
        a("PerspectiveZ", z);
    }
};

}  // namespace

HRESULT estimateOrientation(const Job& job, IUnknown* source, int32_t mode, IQueryFilter* filter, IUnknown* tiePoints,
                            IUnknown* orientations) {
    Records<Found> table(orientations,
                         {"ImageID", "Kappa", "Omega", "Phi", "PerspectiveX", "PerspectiveY", "PerspectiveZ"});
    // Comes first because the network takes long and would be of no use without rows to fill.
    if (table.table().count({.where = ofImages}) == 0) return reportNothingDone(withoutRows);
    NetworkInput input(job, source, filter, PointTable(tiePoints, {"ImageID", "PointID", "V1", "V2", "Type", "Status"}),
                       [](const PointRow&) { return true; });
    // This copy and the freedoms are taken before buildNetwork gets the block to change. Later
    // they serve as the recorded places and as the same choice of free cameras for the second
    // adjustment.
    const std::vector<BlockImage> recordedImages = input.block.images;
    const std::vector<BundleOptions::Freedom> freedom = withoutLens(input.block);
    if (buildNetwork(job, input.block, message::estimatingInitialOrientation, freedom) < 4)
        return reportNothingDone("The images don't share enough points: no network came of them.");
    if (!fitToPlaces(input.block, recordedImages))
        return reportNothingDone("The places of the images say nothing of how their network lies.");
    if (mode == adjustWithPositions) {
        // Adjusts the network once more with the recorded places, because these show the shape of a long block better
        // than the network does.
        double squares = 0, count = 0;
        for (size_t i = 0; i < recordedImages.size(); ++i)
            if (input.block.images[i].isPlaced)
                for (size_t k = 0; k < 3; ++k) {
                    squares += std::pow(input.block.images[i].centre[k] - recordedImages[i].centre[k], 2);
                    ++count;
                }
        // The root mean square per coordinate, used as the expected error of the recorded places.
        // Two images that are off by (4, 2, 2) and (0, 0, 0) give the root of 24 / 6, which is 2.
        const double placeDeviation = std::sqrt(squares / count);
        BundleOptions options{.cameras = freedom};
        // A deviation of 0, or NaN if no image was placed, adds no centres and also skips the
        // adjustment below.
        for (size_t i = 0; i < recordedImages.size() && placeDeviation > 0; ++i)
            if (input.block.images[i].isPlaced)
                options.centres.push_back({static_cast<int32_t>(i),
                                           recordedImages[i].centre,
                                           {placeDeviation, placeDeviation, placeDeviation}});
        options.checkpoint = checkpointOf(job, message::estimatingInitialOrientation);
        if (placeDeviation > 0) adjust(input.block, options);
    }

    // The last look for a cancellation before the table is changed; the loop below has none.
    if (RasterStatusHelper(job.cancel).IsCancelled()) fail(E_CANCELLED);
    TableChange transaction(table);
    size_t writtenCount = 0;
    Found row;
    for (auto rows = table.search({.where = ofImages}); rows.nextRecord(row);) {
        const int32_t at = input.imageOf(row.image);
        const auto i = static_cast<size_t>(at);
        // Rows of images that aren't in the block or found no place in the network keep their old
        // values. The index is -1 for an unknown image, so it has to be tested before it is used.
        if (at < 0 || !input.block.images[i].isPlaced) continue;
        const BlockImage& image = input.block.images[i];
        // NetworkInput applied lookingForward to the rotations it read, and it is applied again on
        // the way out. A change to one of the two needs the other.
        const OrientationAngles angles = anglesOf(lookingForward(image.rotation), true);
        // Only takeNetworkPositions writes centres from the network. In the other modes the
        // recorded ones go back, even after an adjustment that moved them, and just the angles are
        // new.
        const Vector3& centre = mode == takeNetworkPositions ? image.centre : recordedImages[i].centre;
        // The network was fitted to places with errors of metres, so that a steep view is more likely an error than a
        // fact.
        const auto level = [&](double angle) {
            return mode == takeNetworkPositions && std::fabs(angle) > 10 ? 0 : angle;
        };
        // Kappa is written as it is. In takeNetworkPositions a phi of -12 becomes 0, while 10
        // stays.
        table.update(rows.id(), {row.image, angles.kappa, level(angles.phi), level(angles.omega), centre[0], centre[1],
                                 centre[2]});
        ++writtenCount;
    }
    transaction.commit();
    return writtenCount ? S_OK : reportNothingDone(withoutRows);
}

void checkOrientation(const Job& job, IUnknown* source, IQueryFilter* filter) {
    RasterStatusHelper status(job.cancel);
    const CatalogImages images(source, filter, CatalogImages::byName);
    status.FireStart(static_cast<int64_t>(images.size()));
    for (const CatalogImage& image : images) {
        status.FireSteps();
        const auto frame = image.view().frame();
        // Images without a frame camera have no such rotation and pass the check.
        if (!frame) continue;
        Rotation rotation{};
        check(frame->QueryExteriorOrientation(rotation.data()));
        // The exact identity counts as an orientation that was never set. There is no tolerance,
        // so a nearly level camera with any turn at all passes.
        if (rotation == Rotation{1, 0, 0, 0, 1, 0, 0, 0, 1})
            fail(E_FAIL, "Nobody knows yet how the camera of \"" + image.name + "\" lay.");
    }
}

}  // namespace vexa
