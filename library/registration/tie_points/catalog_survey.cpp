/*
 * Goes through a catalog row by row and builds the images, names and places that a plan of pairs
 * works from. Footprints are first laid side by side, and their common extent picks the map on
 * which camera positions are measured. Each row with a footprint then has its dataset opened and
 * its camera read; a failure there is noted under the image's id and the survey goes on. Areas
 * found on the moved footprints go back through onMap, which relies on the places noted during the
 * survey.
 */
#include "registration/tie_points/catalog_survey.h"

#include <vexa/camera.h>
#include <vexa/dataset.h>

#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/containers.h"
#include "platform/core/date.h"
#include "platform/core/progress.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/raster_store/products/acquisition_date.h"
#include "registration/base/apply_adjustment.h"
#include "registration/base/ground_units.h"
#include "registration/base/overlaps.h"
#include "registration/tie_points/known_photos.h"
#include "xform/through.h"

#include <map>

namespace vexa {
namespace {

SpatialReference mapFor(const std::vector<Shape>& footprints, const SpatialReference& catalog) {
    Box2 extent;
    for (const Shape& footprint : footprints) extent.add(extentOf(footprint));
    return measuringMap({catalog}, extent.centre());
}

void surveyFrame(const SensorView& view, double unit, PlannedImage& image) {
    const auto frame = view.frame();
    if (!frame) return;
    image.isFrame = true;
    Bstr camera;
    Ref<IPoint> position;
    // The height starts as NaN so that one that can't be read never equals 0 in the test for an
    // unset position below.
    double exteriorOrientation[9]{}, ground = noHeight, height = NAN;
    if (succeeded(frame->get_CameraID(camera.out()))) image.camera = camera.str();
    check(frame->get_SensorPosition(position.out()));
    check(frame->get_AverageZ(&ground));
    if (position && succeeded(position->get_Z(&height)) && isHeight(ground))
        // 1 m stands for an unknown height.
        image.knowsHeight = std::fabs(height - ground - 1) >= std::numeric_limits<float>::epsilon();
    check(frame->QueryExteriorOrientation(exteriorOrientation));
    // Ones all along the diagonal mean no rotation at all, which counts as unknown.
    image.knowsRotation = std::isfinite(exteriorOrientation[0]) &&
                          !(exteriorOrientation[0] == 1 && exteriorOrientation[4] == 1 && exteriorOrientation[8] == 1);
    const auto pose = view.pose();
    // The sum is finite only if all three coordinates are, so one test covers them. On return the
    // tilt and centre keep their defaults.
    if (!pose || !std::isfinite(pose->centre[0] + pose->centre[1] + pose->centre[2])) return;
    image.tilt = pose->tilt();
    Coord place{};
    if (position) check(position->QueryCoords(&place.x, &place.y));
    if (place.x == 0 && place.y == 0 && height == 0) return;
    image.centre = Vector3{pose->centre[0] * unit, pose->centre[1] * unit, pose->centre[2] * view.heightUnit()};
}

// Whether an image's date is that of the photo's own clock. Such a clock counts whole seconds, in which a flight goes
// on: it tells neither the order of photos nor which cameras exposed at once.
bool isClockOf(const Variant& photo, double date) {
    // Dates count days, so the tolerance is half a second: 0.3 s from the photo's own time is
    // still its clock, 0.7 s is not.
    const auto own = photo.type() == VT_BSTR ? photoDate(photo.text()) : std::nullopt;
    return own && std::fabs(*own - date) < 0.5 / 86400;
}

}  // namespace

CatalogSurvey CatalogSurvey::of(const CatalogImages& catalog, ITrackCancel* cancel) {
    std::vector<Shape> footprints;
    // Other kinds become empty shapes rather than being dropped, as footprints[i] must belong to
    // catalog[i].
    for (const CatalogImage& row : catalog)
        footprints.push_back(row.footprint.kind == ShapeKind::polygon ? row.footprint : Shape());
    footprints = besideEachOther(footprints, catalog.reference());
    const SpatialReference map = mapFor(footprints, catalog.reference());
    CatalogSurvey survey{.map = catalog.reference()};
    KnownPhotos photos;
    std::map<int64_t, std::string> namesByID;
    RasterStatusHelper status(cancel);
    for (size_t i = 0; i < catalog.size(); ++i) {
        const CatalogImage& row = catalog[i];
        // Stays outside the try, so that what it raises ends the survey instead of counting as one
        // image's failure.
        status.FireSteps();
        namesByID[row.id] = row.name;
        if (footprints[i].isEmpty()) continue;
        // Taken from the row's own footprint, not the moved one, as onMap has to lead back there.
        survey.places[row.id] = extentOf(row.footprint).centre().x;
        PlannedImage image{.id = row.id, .name = lowerCase(row.name), .footprint = madeSimple(footprints[i])};
        Variant photo;  // the date in the photo's own metadata
        try {
            const auto dataset = row.dataset();
            if (!dataset) continue;
            Ref<IName> name;
            check(dataset.query<IDataset>()->get_FullName(name.out()));
            surveyFrame(SensorView(dataset.get(), map), map.unitFactor(), image);
            if (const auto properties = dataset.query<IRasterKeyProperties>())
                properties->GetProperty(Bstr(photoDateProperty), photo.out());  // stays empty where there is none
            // The failure raised here is caught below, so a repeated frame photo is left out with
            // this text as its reason.
            if (image.isFrame)
                if (const auto same = photos.find(row.id, imagePathOf(dataset.get())))
                    fail(E_FAIL, "It is the same photo as " + namesByID[*same] + ".");
            survey.names[row.id] = Variant(name);
        } catch (const Failure& failure) {
            if (!survey.reasonsByID) survey.reasonsByID = newPropertySet();
            setProperty(survey.reasonsByID.get(), numberText(row.id), failure.text());
            continue;
        }
        if (const Value size = row.value("LowPS"); !isNull(size)) image.cellSize = numberOf(size);
        if (double date = 0; readDate(textOf(row.value("AcquisitionDate")), date) && !isClockOf(photo, date))
            image.date = date;
        survey.images.push_back(std::move(image));
    }
    return survey;
}

Box2 CatalogSurvey::onMap(Box2 area, int32_t image) const {
    // In degrees, an area planned at x = 190 for an image placed at -170 moves by -360. An id
    // without a place makes at() throw.
    const double by = turnsTo(places.at(image), area.centre().x, map);
    area.xMin += by;
    area.xMax += by;
    return area;
}

}  // namespace vexa
