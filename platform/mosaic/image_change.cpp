/*
 * Decides from the stored record of an image and a fresh one of its file what can be kept.
 * Extents, grids and references are compared for the place, EXIF numbers for photos, and packed
 * records for the content. correctAsBefore joins the old function to the new raster, and rejects
 * the result if an earlier correction would now put the image elsewhere.
 */
#include "platform/mosaic/image_change.h"

#include <vexa/camera.h>
#include <vexa/function_raster.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/pack.h"
#include "platform/function_rasters/function_template.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/item_dataset.h"
#include "platform/raster_store/products/exif_number.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Compares with a tolerance, because files that are written again may have rounded coordinates.
bool isNear(const Box2& a, const Box2& b, double cell) {
    // All four sides have to agree within a hundredth of a cell: 0.1 for cells of 10.
    return std::max({std::abs(a.xMin - b.xMin), std::abs(a.yMin - b.yMin), std::abs(a.xMax - b.xMax),
                     std::abs(a.yMax - b.yMax)}) < cell / 100;
}

// What heights count from is no matter of place.
bool areOnSameMap(const RasterInfo& a, const RasterInfo& b) {
    return a.reference.withVertical(0) == b.reference.withVertical(0);
}

// Images without a georeference count in their own pixels, so they have another extent if their size has changed.
bool hasOtherExtent(const RasterInfo& oldImage, const RasterInfo& newImage) {
    const GridGeometry grid = newImage.grid();
    // If the old image had a transform, its loss or another map is enough by itself. Otherwise the
    // extents alone decide.
    return (oldImage.transform && (!newImage.transform || !areOnSameMap(oldImage, newImage))) ||
           !isNear(oldImage.grid().extent(), grid.extent(),
                   std::min(std::abs(grid.cellWidth), std::abs(grid.cellHeight)));
}

// Tells whether one raster is a part of the other in the same grid.
bool isClipOf(const RasterInfo& oldImage, const RasterInfo& newImage) {
    const GridGeometry a = oldImage.grid(), b = newImage.grid();
    if (a == b || !oldImage.isUpright() || !newImage.isUpright() || !areOnSameMap(oldImage, newImage)) return false;
    // The corners of the new grid are counted in cells of the old one. If the old one has its left
    // edge at 0, its top at 1000 and cells of 10, and the new one starts at 200, 900 with 50 by 50
    // such cells, the corners are at 20, 10 and 70, 60: whole numbers, and 50 apart like the new
    // columns and rows. With cells of 20 they would be 100 apart, and the image would be no clip.
    const Coord corner = a.cellsAt({b.left, b.top}), end = a.cellsAt({b.extent().xMax, b.extent().yMin});
    const auto isWhole = [](double cells) { return std::abs(cells - std::round(cells)) < 0.01; };
    const auto isWithin = [](const GridGeometry& part, const GridGeometry& whole) {
        return whole.extent().grown(whole.cellWidth / 100, whole.cellHeight / 100).holds(part.extent());
    };
    return isWhole(corner.x) && isWhole(corner.y) && isWhole(end.x) && isWhole(end.y) &&
           std::abs(end.x - corner.x - b.columns) < 0.01 && std::abs(end.y - corner.y - b.rows) < 0.01 &&
           (isWithin(a, b) || isWithin(b, a));
}

constexpr const char *latitude = "EXIF_GPSLatitude", *longitude = "EXIF_GPSLongitude", *altitude = "EXIF_GPSAltitude";

}  // namespace

bool hasOtherCoordinates(const RasterInfo& oldImage, const RasterInfo& newImage) {
    return hasOtherExtent(oldImage, newImage) && !isClipOf(oldImage, newImage);
}

bool wasTakenElsewhere(const ItemRecord& oldRecord, const ItemRecord& newRecord) {
    if (newRecord.raster.transform || !UnpackObject(newRecord.xform).query<IFrameXform>()) return false;
    const auto differs = [&](const char* name, double tolerance) {
        const auto before = oldRecord.properties.find(name), now = newRecord.properties.find(name);
        // A number that is missing in either record proves no move.
        if (before == oldRecord.properties.end() || now == newRecord.properties.end()) return false;
        const std::string was = before->second.text(), is = now->second.text();
        // The rounding of both texts adds to the tolerance, so a value written with fewer digits
        // doesn't count as another place.
        return std::abs(exifNumber(was) - exifNumber(is)) > tolerance + exifRounding(was) + exifRounding(is);
    };
    constexpr double degrees = 1e-6, metres = 0.1;
    return differs(latitude, degrees) || differs(longitude, degrees) || differs(altitude, metres);
}

void keepPhotoPlace(ItemRecord& newRecord, const ItemRecord& oldRecord) {
    // A name that the old record lacks leaves the new value untouched.
    for (const char* name : {latitude, longitude, altitude})
        if (const auto before = oldRecord.properties.find(name); before != oldRecord.properties.end())
            newRecord.properties[name] = before->second;
}

bool showsTheSame(ItemRecord oldRecord, ItemRecord newRecord) {
    constexpr std::string_view singleFiles[] = {"GTiff", "JP2OpenJPEG", "JPEG", "PNG"};
    if (std::ranges::find(singleFiles, newRecord.raster.driver) == std::end(singleFiles)) return false;
    if (newRecord.content == 0 || fileExists(newRecord.raster.path + ".msk") || !newRecord.showsImageItself())
        return false;
    // Both records are copies, so all that may differ without a change of the image can be cleared
    // before they are packed. Whatever else is packed has to match exactly.
    for (ItemRecord* const one : {&oldRecord, &newRecord}) {
        one->stamp = 0;
        one->histograms.clear();
        for (BandInfo& band : one->raster.bands) {
            band.statistics.reset();
            band.hasHistogram = false;
            band.pyramids.clear();
        }
    }
    return oldRecord.pack() == newRecord.pack();
}

bool hasChangedSince(const Value& date, int64_t secondsOfFile) {
    constexpr double dayZero = 25569;  // from 1899-12-30, the catalog's day zero, to that of files, 1970-01-01
    // Noon of 1970-01-01 is 43200 seconds, which gives 25569.5. An equal date counts as changed.
    return dayZero + static_cast<double>(secondsOfFile) / 86400 >= numberOf(date);
}

std::optional<Footprint> correctAsBefore(ItemRecord& newRecord, const ItemRecord& oldRecord,
                                         const SpatialReference& catalog) {
    // The work is done on a copy, so that newRecord stays as it is if the result is empty or an
    // error is raised.
    ItemRecord correctedRecord = newRecord;
    correctedRecord.function = oldRecord.function;
    correctedRecord.groundFrom = oldRecord.groundFrom;
    Ref<IGeodataXform> xform;
    // The dataset combines the new raster with the old function, so its transform leads from the
    // new file to the map.
    check(newItemDataset(correctedRecord, {}).query<IGeoDataset2>()->get_GeodataXform(xform.out()));
    correctedRecord.xform = PackObject(xform.get());
    const Footprint footprint = footprintOf(correctedRecord, catalog);
    // A transform that only sets the reference is no correction, and other functions than GeometricFunction may do more
    // than place the image.
    if (oldRecord.showsImageItself() && !xform.query<IIdentityXform>() &&
        !(newRecord.xform.empty() && isClipOf(oldRecord.raster, newRecord.raster))) {
        // With a finest cell of 0.5, a shift of 0.005 on one side is enough to reject the
        // correction. A clip without a transform of its own skips this test: its extent differs,
        // but its coordinates still hold.
        try {
            if (!isNear(extentOf(footprintOf(oldRecord, catalog).shape), extentOf(footprint.shape),
                        footprint.finestCell))
                return {};
        } catch (const Failure&) {
            return {};  // the image had no place
        }
    }
    newRecord = std::move(correctedRecord);
    return footprint;
}

Variant functionWithoutCorrection(const ItemRecord& image) {
    const auto arguments = create<IRasterFunctionArguments>(classes::GeometricFunctionArguments);
    // A georeferenced image gets no transform here, since its file already places it.
    if (const Ref<IUnknown> sensor = UnpackObject(image.xform); sensor && !image.raster.transform)
        check(arguments->PutValue(Bstr("GeodataXform"), Variant(sensor)));
    return PackObject(newTemplate({create<IUnknown>(classes::GeometricFunction), arguments}).get());
}

}  // namespace vexa
