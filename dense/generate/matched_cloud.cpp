/*
 * Matches pairs of photos and writes the ground they show as a LAS cloud in the task's reference.
 * A single pair goes straight to the output, while each pair of a list gets a cloud of its own in
 * a draft folder, and fuseClouds joins them at the end. Matching and collecting in GroundCells
 * happen in the map of the cameras; points are projected only when they are written.
 */
#include "dense/generate/matched_cloud.h"

#include "dense/fuse/fused_cloud.h"
#include "dense/generate/ground_cells.h"
#include "dense/generate/read_photo.h"
#include "dense/las_writer.h"
#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/draft.h"
#include "platform/geometry/heights.h"
#include "platform/geometry/projection.h"

#include <algorithm>

namespace vexa {
namespace {

SpatialReference mapOf(const Json& image) {
    const SpatialReference map = referenceIn(objectIn(objectIn(image, "XF"), "srs"));
    if (map.isGeographic())
        fail(E_INVALIDARG, "The cameras have places in degrees; adjusted photos have them in metres.");
    return map;
}

void matchPair(const Task& task, const Json& left, const Json& right, const std::string& output) {
    const Photo leftPhoto = readPhoto(left, true), rightPhoto = readPhoto(right, false);
    const SpatialReference map = mapOf(left);
    if (!(map == mapOf(right))) fail(E_INVALIDARG, "The cameras of both photos are in different maps.");
    // Rays are straight in the map of the cameras alone.
    const Projection toOutput(map, task.reference);
    // The binding copies the centre, so that projecting it in place leaves the camera as it is.
    auto [x, y, z] = leftPhoto.rays.centre();
    toOutput.apply(&x, &y, &z, 1);
    // The flight may have a second site in another country. Points so far from the photo are wrong, and a cloud couldn't
    // hold them beside the others.
    const double reach = 500'000 * task.cell;
    // With cells of 0.1, the box reaches 50,000 units to each side of the camera. `area` is the
    // wanted ground in the map of the cameras, where matching needs it.
    const Box2 around{x - reach, y - reach, x + reach, y + reach},
        extent = task.extent.intersection(around), area = projected(extent, Projection(task.reference, map));
    // The surface may be in feet, or on a map that stretches lengths. Its heights are in its own unit, too.
    double width = task.cell, height = task.cell;
    ProjectCellSize(width, height, task.reference, map, task.extent);
    // The smaller side keeps points dense enough in both directions. If the two factors are 1 and
    // 0.3048, `rise` is about 3.28, and a height of 100 becomes 328.
    const double cell = std::min(width, height),
                 rise = metresPerHeight(map, task.reference) / metresPerHeight(task.reference);
    GroundCells cells(cell);
    matchPair(leftPhoto, rightPhoto, {.cell = cell, .area = area},
              [&](const MatchedPoint& point) { cells.add(point); });
    LasWriter cloud(output, task.reference, around, task.cell);
    cells.forEach([&](const MatchedPoint& point) {
        constexpr int32_t unclassified = 1;
        auto [x, y, z] = point.place;
        toOutput.apply(&x, &y, &z, 1);
        // `area` is a box in the other map and can cover more than the extent, so each point is
        // tested again once it is projected.
        if (!extent.contains({x, y})) return;
        LasPoint las{.place = {x, y, z * rise}, .kind = unclassified};
        // Spreads a byte over all 16 bits: 255 becomes 65535, and 0 stays 0.
        for (size_t band = 0; band < 3; ++band) las.color[band] = static_cast<uint16_t>(point.color[band] * 257);
        cloud.add(las);
    });
    cloud.finish();
}

// Ids are compared as JSON values, so the number 1 doesn't find the text "1". The first match
// wins, and the result refers into `images`.
const Json& imageWith(const Json& id, const Json& images) {
    for (const Json& image : images)
        if (image.is_object() && image.value("iid", Json()) == id) return image;
    fail(E_INVALIDARG, "A pair has the image " + id.dump() + ", which isn't in the list.");
}

}  // namespace

void matchPhotos(const Task& task) {
    if (equalNoCase(textIn(task.json, "method"), "ETM"))
        fail(E_INVALIDARG, "With the method ETM, nothing is known of the cameras: take SGM.");
    if (task.json.contains("limage"))
        return matchPair(task, objectIn(task.json, "limage"), objectIn(task.json, "rimage"), task.output);

    const Json &images = listIn(task.json, "images"), &pairs = listIn(task.json, "stereoPairs");
    if (pairs.empty()) fail(E_INVALIDARG, "The options name no pairs of photos.");
    const Draft folder = Draft::folderFor(task.output);
    Task joint = task;
    for (const Json& pair : pairs) {
        // Numbering goes on from the clouds that the task already has; without any, the files are
        // 0.las, 1.las and so on.
        joint.clouds.push_back(folder.path() + "/" + numberText(joint.clouds.size()) + ".las");
        matchPair(task, imageWith(pair.at("iid1"), images), imageWith(pair.at("iid2"), images), joint.clouds.back());
    }
    fuseClouds(joint);
}

}  // namespace vexa
