#include "sensor/camera/photo_camera.h"

#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/path.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/utm.h"
#include "platform/mosaic/photo_height.h"
#include "platform/raster_store/products/exif_number.h"
#include "platform/raster_store/raster_source.h"
#include "sensor/camera/camera_database.h"

#include <cmath>
#include <numbers>

namespace vexa {
namespace {

constexpr double usualHeight = 300;  // metres above the ground, for photos that don't tell their height

// Reads a number from an element or attribute of XMP, whatever namespace prefix the drone's maker uses, unless the name
// has one.
double numberIn(std::string_view xmp, const std::string& name) {
    const std::string end = name.find(':') == name.npos ? ":" + name : name;
    const size_t found = xmp.find(end);
    if (found == std::string_view::npos) return NAN;
    const size_t from = xmp.find_first_of("0123456789-<", found + end.size());
    double number = 0;
    if (from == std::string_view::npos) return NAN;
    return readNumber(xmp.substr(from, xmp.find_first_not_of("0123456789-.", from) - from), number) ? number : NAN;
}

// The focal length that the maker measured in this very lens, in pixels, as the mean of both axes. Not-a-number if the XMP
// doesn't tell it. `DewarpData` is a date, a semicolon, both lengths and the distortion, with commas between them.
double measuredLengthIn(std::string_view xmp, double usualLength) {
    constexpr auto none = std::string_view::npos;
    const size_t name = xmp.find(":DewarpData"), from = name == none ? none : xmp.find_first_of("\"'>", name);
    if (from == none) return NAN;
    const std::string_view data = xmp.substr(from + 1, xmp.find_first_of("\"'<", from + 1) - from - 1);
    const size_t date = data.find(';'), comma = data.find(',', date);
    if (date == none || comma == none) return NAN;
    double x = 0, y = 0;
    if (!readNumber(data.substr(date + 1, comma - date - 1), x) ||
        !readNumber(data.substr(comma + 1, data.find(',', comma + 1) - comma - 1), y))
        return NAN;
    const auto isLikely = [&](double length) {  // lenses of a kind differ by some percent
        return std::fabs(std::log(length / usualLength)) < 0.1;
    };
    return isLikely(x) && isLikely(y) ? (x + y) / 2 : NAN;
}

struct Lens {
    double focalLength = 0;  // in millimetres
    // The film's longer side in micrometres. The photo may have fewer pixels than the sensor.
    double film = 0;

    explicit operator bool() const { return focalLength > 0 && film > 0 && std::isfinite(focalLength + film); }
};

// Derives the lens and film size from the focal length equivalent on 35 mm film, or else from the resolution of the
// focal plane. Otherwise the camera database has to know the camera. `number` gives not-a-number for missing entries.
Lens lensOf(auto&& number, const std::string& make, const std::string& model, int32_t longerSide) {
    const double length = number("FocalLength"), onFilm = number("FocalLengthIn35mmFilm");
    if (onFilm > 0) {
        const double usable = length > 0 ? length : onFilm;
        return {usable, 36000 * usable / onFilm};
    }
    const double unit = number("FocalPlaneResolutionUnit"), micrometres = unit == 3   ? 10000
                                                                          : unit == 4 ? 1000
                                                                          : unit == 5 ? 1
                                                                                      : 25400;
    const auto lensWith = [&](double side) {
        return Lens{length, side * micrometres / number("FocalPlaneXResolution")};
    };
    if (const Lens lens = lensWith(std::max(number("PixelXDimension"), number("PixelYDimension")))) return lens;
    Ref<IPropertySet> camera;
    if (create<ICameraManager>(classes::CameraManager)->FindCamera(Bstr(make), Bstr(model), camera.out()) != S_OK)
        return lensWith(longerSide);  // TIFF files mostly don't repeat their size in the EXIF
    const auto told = [&](const char* name) { return property(camera.get(), name, 0.0); };
    return {length > 0 ? length : told("focallength"), told("pixelsize") * std::max(told("columns"), told("rows"))};
}

}  // namespace

PhotoCamera PhotoCamera::fromMetadata(const std::map<std::string, std::string>& exif, std::string_view xmp,
                                      int32_t columns, int32_t rows) {
    const auto text = [&](const char* name) {
        const auto found = exif.find(std::string("EXIF_") + name);
        return found == exif.end() ? std::string() : found->second;
    };
    const auto number = [&](const char* name) { return exifNumber(text(name)); };
    const auto valueOr = [](double value, double otherwise) { return std::isnan(value) ? otherwise : value; };

    PhotoCamera camera{.columns = columns, .rows = rows, .name = cameraName(text("Make"), text("Model"))};
    camera.place = {number("GPSLongitude") * (text("GPSLongitudeRef").starts_with('W') ? -1 : 1),
                    number("GPSLatitude") * (text("GPSLatitudeRef").starts_with('S') ? -1 : 1)};
    // GPS receivers without a fix write 0, 0.
    if (!(std::fabs(camera.place.x) <= 180 && std::fabs(camera.place.y) <= 90) || camera.place == Coord{})
        fail(E_FAIL, "The photo doesn't tell where it was taken (by GPS).");

    const Lens lens = lensOf(number, text("Make"), text("Model"), std::max(columns, rows));
    if (!lens)
        fail(E_FAIL,
             "The photo tells where it was taken, but not how much its lens shows: it has neither a focal length "
             "as on 35 mm film nor the resolution of the focal plane.");
    camera.focalLength = 1000 * lens.focalLength;
    camera.pixel = lens.film / std::max(columns, rows);
    // The length on 35 mm film doesn't count that a photo was cropped. The calibrated one, in pixels, is closer, but holds
    // for one position of a zoom lens.
    const double widthOfCalibration =
        2 * std::max(numberIn(xmp, "CalibratedOpticalCenterX"), numberIn(xmp, "CalibratedOpticalCenterY"));
    const double calibratedPixel =
        camera.focalLength / numberIn(xmp, "CalibratedFocalLength") * widthOfCalibration / std::max(columns, rows);
    if (std::fabs(std::log(calibratedPixel / camera.pixel)) < 0.25) camera.pixel = calibratedPixel;
    // RelativeAltitude counts from the place of take-off, which may be a hill. A value that isn't positive says nothing
    // of the height above the ground, so a usual height is assumed.
    const double told = valueOr(numberIn(xmp, "RelativeAltitude"), numberIn(xmp, "AboveGroundAltitude")),
                 above = told > 0 ? told : usualHeight;
    const bool isBelowSea = text("GPSAltitudeRef").ends_with('1');
    camera.altitude = valueOr(number("GPSAltitude") * (isBelowSea ? -1 : 1), above),
    camera.ground = camera.altitude - above, camera.groundIsGuessed = !(told > 0);
    camera.roll = valueOr(numberIn(xmp, "GimbalRollDegree"), camera.roll);
    camera.pitch = valueOr(numberIn(xmp, "GimbalPitchDegree"), camera.pitch);
    camera.heading = number("GPSImgDirection");
    for (const char* name : {"Camera:Yaw", "CameraYawDegree", "GimbalYawDegree"})
        camera.heading = valueOr(numberIn(xmp, name), camera.heading);
    constexpr double isCorrected = 50;  // by a base station, to centimetres
    if (numberIn(xmp, "RtkFlag") == isCorrected) {
        camera.deviations = {numberIn(xmp, "RtkStdLon"), numberIn(xmp, "RtkStdLat"), numberIn(xmp, "RtkStdHgt")};
        // What was measured holds for photos that were neither scaled, cropped, zoomed nor straightened.
        const auto isWhole = [&](const char* middle, int32_t size) {
            return std::fabs(2 * numberIn(xmp, middle) / size - 1) < 0.01;
        };
        if (isWhole("CalibratedOpticalCenterX", columns) && isWhole("CalibratedOpticalCenterY", rows) &&
            !(number("DigitalZoomRatio") > 1) && valueOr(numberIn(xmp, "DewarpFlag"), 0) == 0)
            camera.measuredLength = measuredLengthIn(xmp, camera.focalLength / camera.pixel) * camera.pixel;
    }
    return camera;
}

PhotoCamera PhotoCamera::of(const std::string& path) {
    const auto file = RasterSource::open(path);
    std::string xmp;
    for (const auto& [name, value] : file->metadata("xml:XMP")) xmp += value;
    return fromMetadata(file->metadata(), xmp, file->info()->columns, file->info()->rows);
}

void PhotoCamera::define(IFrameXform5& xform) const {
    const SpatialReference map = utmAt(place).withVertical(0);
    // Turns the heading from true north to the grid north of the UTM zone.
    const Projection toMap(SpatialReference::fromCode(4326), map);
    const Coord at = toMap.apply(place), north = toMap.apply(Coord{place.x, place.y + 1e-4});
    const double turn = std::atan2(north.x - at.x, north.y - at.y) * 180 / std::numbers::pi;
    const std::vector<double> interior{(1 - columns) / 2.0 * pixel, pixel, 0, (rows - 1) / 2.0 * pixel, 0, pixel};
    check(xform.DefineInteriorOrientation(TransformForward, Variant(interior).get()));
    check(xform.put_FocalLength(focalLength));
    check(xform.putref_SensorPosition(newPoint(at, altitude).get()));
    // The receiver doesn't count how exactly the time of the photo and the way from its aerial to the camera are known.
    // A corrected place that is a metre off contradicts itself.
    constexpr double least = 0.05, unknown = -1;
    const auto accuracy = [=](double told) { return told > 0 && told < 1 ? std::max(told, least) : unknown; };
    check(xform.put_APrioriAccuracyX(accuracy(deviations[0])));
    check(xform.put_APrioriAccuracyY(accuracy(deviations[1])));
    check(xform.put_APrioriAccuracyZ(accuracy(deviations[2])));
    if (std::isnan(heading)) {
        check(xform.PutOrientationAngles(0, 0, 0, VARIANT_TRUE));
        check(xform.put_APrioriAccuracyKappa(180));
    } else {
        check(xform.PutViewAngles(roll, pitch, heading + turn, VARIANT_TRUE));
    }
    check(xform.put_AverageZ(ground));
    if (groundIsGuessed) check(xform.SetCustomProperty(Bstr(vexa::groundIsGuessed), Variant(true)));
    if (measuredLength > 0) check(xform.SetCustomProperty(Bstr(measuredFocalLength), Variant(measuredLength)));
    check(xform.put_ImageWidth(columns));
    check(xform.put_ImageHeight(rows));
    check(xform.put_CameraID(Bstr(name)));
    check(xform.putref_SpatialReference(newReference(map).get()));
}

}  // namespace vexa
