/*
 * Derives the ground height below a photo from the nearest catalog image whose Alignment is 2.
 * guessGroundHeight checks that the photo's camera carries the mark of a guess, searches for the
 * neighbour, lets heightAboveGround work out how high that one was flown, and subtracts this from
 * the photo's own camera height. The record changes in the last step, when the altered camera is
 * packed again, so a return of false leaves it as it was.
 */
#include "platform/mosaic/photo_height.h"

#include <vexa/camera.h>

#include "platform/com/error.h"
#include "platform/core/pack.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/item_dataset.h"

#include <cmath>

namespace vexa {
namespace {

double heightOf(IFrameXform5& camera) {
    Ref<IPoint> position;
    double z = NAN;
    check(camera.get_SensorPosition(position.out()));
    if (position) check(position->get_Z(&z));
    return z;
}

// The height of the camera above the ground, in metres. Not-a-number for other sensors, and for cameras whose heights
// are in a local coordinate frame.
double heightAboveGround(const ItemRecord& image) {
    Ref<IGeodataXform> xform, frame;
    Ref<ISpatialReference> map;
    check(newItemDataset(image, {}).query<IGeoDataset2>()->get_GeodataXform(xform.out()));
    const auto camera = xform.query<IFrameXform5>();
    if (!camera) return NAN;
    check(camera->get_LSR(frame.out()));
    check(camera->get_SpatialReference(map.out()));
    constexpr double unknown = -9999;
    double ground = unknown;
    check(camera->get_AverageZ(&ground));
    // The negated comparison also counts a not-a-number ground as unknown. A camera at 1500 over
    // ground at 300, with a unit factor of 0.3048, gives 365.76.
    return frame || !(ground > unknown) || !systemOf(map.get()).isProjected()
               ? NAN
               : (heightOf(*camera) - ground) * systemOf(map.get()).unitFactor();
}

}  // namespace

bool guessGroundHeight(ItemRecord& photo, const Shape& footprint, const MosaicStore& catalog) {
    const auto camera = UnpackObject(photo.xform).query<IFrameXform5>();
    Variant isGuess;
    if (!camera || camera->GetCustomProperty(Bstr(groundIsGuessed), isGuess.out()) != S_OK) return false;
    const Table images = catalog.catalog();
    if (images.schema().find("Alignment") < 0) return false;
    const Coord middle = extentOf(footprint).centre();
    double minDistance = INFINITY;
    int64_t neighbour = 0;
    Cursor adjusted = images.search(
        {.fields = images.schema().shapeName, .where = "Alignment = 2", .area = footprint, .extentsOnly = true});
    for (Row row; adjusted.readNext(row);) {
        const Coord at = extentOf(row.shape).centre();
        // With equal distances the first row stays. A distance that is not a number never wins.
        if (const double distance = std::hypot(at.x - middle.x, at.y - middle.y); distance < minDistance) {
            minDistance = distance;
            neighbour = row.id;
        }
    }
    if (!neighbour) return false;
    double heightAbove = NAN;
    try {
        heightAbove = heightAboveGround(catalog.item(neighbour));
    } catch (const Failure&) {  // a damaged neighbour doesn't keep the photo out
    }
    // Catches not-a-number too, which is what remains after a failure above or for a neighbour
    // with another sensor.
    if (!(heightAbove > 0)) return false;
    check(camera->put_AverageZ(heightOf(*camera) - heightAbove));
    photo.xform = PackObject(camera.get());
    return true;
}

}  // namespace vexa
