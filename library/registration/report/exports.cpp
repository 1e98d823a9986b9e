
/*
 * Turns the images of a catalog into text for other programs: orientations of frame cameras as a
 * comma-separated table or as matrices, and sensor models as JSON. For orientations,
 * exportOrientations picks a map, opens the image in it, fits the pose again where that map or a
 * local frame calls for it, and hands the result as one Exported to tableLine or matrixLines.
 * ExportedCamera converts the stored lens terms for both of these. The text grows in memory and
 * replaces the file at the end, so a failure on the way leaves an earlier file alone.
 */
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/json.h"
#include "platform/core/json_text.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "registration/base/apply_adjustment.h"
#include "registration/base/catalog_images.h"
#include "registration/base/ground_units.h"
#include "registration/base/lens_terms.h"
#include "registration/report/digits.h"
#include "registration/report/operations.h"
#include "xform/through.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <numbers>

namespace vexa {
namespace {

// A camera as other programs describe it: pixels in the middle of the film lie where the focal length says, and the
// distortion leads from the true place of a point to the film.
struct ExportedCamera {
    // Both are in micrometres. The first goes into the camera's name, the second into the table
    // and the matrices.
    double focalLength = 0, effectiveLength = 0;
    std::array<double, 4> radial{};  // the first term scales everything, and is a part of the effective length
    std::array<double, 2> tangential{};
    Coord principal{};
    // Coefficients of 1, x and y for x, then for y. Image coordinates count up.
    std::array<double, 6> toFilm{}, toImage{};

    explicit ExportedCamera(IFrameXform5& xform) {
        const PreparedCamera preparedCamera = PreparedCamera::of(xform);
        check(xform.get_FocalLength(&focalLength));
        principal = preparedCamera.camera.principalPoint;
        // Reads six coefficients off an affine transformation by sending three points through it.
        // Where the origin goes is the constant part, and the other two points, less that and
        // divided by the step, give the slopes. If x = 0 goes to 5 and x = 100 to 25, the slope is
        // 0.2.
        const auto coefficients = [&](vexaTransformDirection direction, double step) {
            std::array<Coord, 3> p{{{0, 0}, {step, 0}, {0, step}}};
            preparedCamera.interior.apply(direction, p);
            return std::array{p[0].x, (p[1].x - p[0].x) / step, (p[2].x - p[0].x) / step,
                              p[0].y, (p[1].y - p[0].y) / step, (p[2].y - p[0].y) / step};
        };
        toFilm = coefficients(TransformForward, 1);
        toImage = coefficients(TransformReverse, focalLength);

        const KonradyLens::Terms terms = termsOntoFilm(xform);
        const double scale = 1 + terms[0];
        effectiveLength = focalLength * scale;
        // The stored terms belong to a radius r, the exported ones to the scaled radius s * r. So
        // the term of r^3 is divided by s^3, that of r^5 by s^5 and that of r^7 by s^7. With
        // terms[0] = 0.01, the length grows by 1 percent and terms[1] is divided by 1.01^3 =
        // 1.030301. radial[0] stays 0, or the scale would count twice.
        for (size_t i = 1; i < 4; ++i) radial[i] = terms[i] / std::pow(scale, 2.0 * static_cast<double>(i) + 1);
        for (size_t i = 0; i < 2; ++i) tangential[i] = terms[4 + i] / (scale * scale);
        // Turns the film's y axis round. It is the result of toFilm, where the whole y half
        // changes its sign, but an input of toImage, where only the two coefficients of y do.
        // Radial terms depend on the distance alone and stay.
        if (preparedCamera.camera.polarity > 0) {  // its film counts down
            for (double* value :
                 {&principal.y, &tangential[1], &toFilm[3], &toFilm[4], &toFilm[5], &toImage[2], &toImage[5]})
                *value = -*value;
        }
    }

    // How the film's axes lie in the image: the number of quarter turns, plus 1.
    int axes() const {
        // The angle tells how the film's x follows the image's x and y. With toFilm[1] = 0 and
        // toFilm[2] = 5 it is a quarter turn, which gives 2. With -5 and 0 it is a half turn,
        // which gives 3.
        const double angle = std::atan2(toFilm[2], toFilm[1]), eighth = std::numbers::pi / 4;
        if (std::fabs(angle) < eighth) return 1;
        if (angle > eighth && angle < 3 * eighth) return 2;
        return angle < -eighth && angle > -3 * eighth ? 4 : 3;
    }
};

// Puts the adjusted focal length into a camera's name, which has the one from before the adjustment.
std::string withFocalLength(const std::string& name, double micrometres) {
    // Goes on to the next "mm" until a number stands right before one, so the letters in "Summer"
    // do no harm. For 100512.34, "Cam 100mm" becomes "Cam 100.5123mm". A blank before the unit
    // leaves nothing to read, and "100 mm" stays as it is.
    for (size_t at = name.find("mm"); at != std::string::npos; at = name.find("mm", at + 1)) {
        const size_t blank = name.rfind(' ', at), from = blank == std::string::npos ? 0 : blank + 1;
        double number = 0;
        if (from < at && readNumber(name.substr(from, at - from), number))
            return name.substr(0, from) + fixedText(micrometres / 1000, 4) + name.substr(at);
    }
    return name;
}

// Only a comma brings quotation marks, and those inside are then doubled: a,"b" becomes "a,""b""".
std::string quotedForTable(const std::string& name) {
    if (name.find(',') == std::string::npos) return name;
    std::string text = "\"";
    for (const char c : name) text += c == '"' ? "\"\"" : std::string(1, c);
    return text + "\"";
}

// The first value is known by its address and not by an empty text, so an empty first column still
// gets its separator.
std::string list(std::initializer_list<std::string> values, const char* between) {
    std::string text;
    for (const std::string& value : values) text += (&value == values.begin() ? "" : between) + value;
    return text;
}

// The image and the view are only referred to, so this must not outlive the pass of the loop that
// made it. Both writers unpack the members by position, which ties them to this order.
struct Exported {
    const CatalogImage& image;
    std::string name;
    const SensorView& view;
    SensorView::Pose pose;
    ExportedCamera camera;
};

// The values must keep the order of the heading in exportOrientations. Without calibration, the
// principal point and the distortion are written as zeros, while the effective length and the film
// coefficients stay.
std::string tableLine(const Exported& e, bool hasAlignment, bool withoutCalibration) {
    const auto& [image, name, view, pose, camera] = e;
    const auto fixedNumber = [](double value, int digits = 6) { return fixedText(value, digits); };
    const SpatialReference& map = view.map();
    std::string reference = numberText(map.code() ? map.code() : -1);
    if (map.verticalCode() > 0) reference += ";" + numberText(map.verticalCode());
    Bstr id;
    // Stays in the table if the frame has no finite average height.
    double averageZ = -9999;
    check(view.frame()->get_CameraID(id.out()));
    const std::string cameraName = id.str().empty() ? "Unknown" : withFocalLength(id.str(), camera.focalLength);
    if (double z = 0; view.frame()->get_AverageZ(&z) == S_OK && std::isfinite(z)) averageZ = z;

    std::string radial, tangential;  // in millimetres
    // Going from micrometres to millimetres multiplies a coefficient of r^(2i) by 1000^(2i), which
    // is 1e6^i. The tangential ones below need a single factor of 1000.
    for (size_t i = 0; i < 4; ++i)
        radial += (i ? " " : "") +
                  powerText(withoutCalibration ? 0 : camera.radial[i] * std::pow(1e6, static_cast<double>(i)), 4);
    for (const double term : camera.tangential)
        tangential += (tangential.empty() ? "" : " ") + powerText(withoutCalibration ? 0 : term * 1e3, 4);
    const OrientationAngles angles = pose.angles();
    const auto& c = camera.toFilm;
    const Coord pixel = view.pixelSize();
    // The coefficients of y, c[2] and c[5], change their sign because rows count down in the
    // table. One entry holds two columns, the axes and the camera's name.
    std::string line = list({quotedForTable(name),
                             numberText(image.id),
                             reference,
                             fixedNumber(pose.centre[0]),
                             fixedNumber(pose.centre[1]),
                             fixedNumber(pose.centre[2]),
                             fixedNumber(angles.omega),
                             fixedNumber(angles.phi),
                             fixedNumber(angles.kappa),
                             numberText(camera.axes()) + "," + quotedForTable(cameraName),
                             fixedNumber(camera.effectiveLength),
                             fixedNumber((pixel.x + pixel.y) / 2, 2),
                             withoutCalibration ? "0" : fixedNumber(camera.principal.x),
                             withoutCalibration ? "0" : fixedNumber(camera.principal.y),
                             radial,
                             tangential,
                             fixedNumber(c[0], 4),
                             fixedNumber(c[1], 4),
                             fixedNumber(-c[2], 4),
                             fixedNumber(c[3], 4),
                             fixedNumber(c[4], 4),
                             fixedNumber(-c[5], 4),
                             numberText(view.columns()),
                             numberText(view.rows()),
                             fixedNumber(averageZ, 4)},
                            ", ");
    if (hasAlignment) line += ", " + numberText(static_cast<int64_t>(numberOf(image.value("Alignment"))));
    return line + "\n";
}

// Writes one image as the block that the heading describes. Film coordinates are divided by the
// effective length f and run against the camera's axes, hence the minus signs in the first row of
// K. The second row is turned once more, as rows count down.
std::string matrixLines(const Exported& e) {
    const auto& [image, name, view, pose, camera] = e;
    const auto row = [](std::initializer_list<double> values) {
        std::string text;
        for (const double value : values) text += (text.empty() ? "" : " ") + fixedText(value, 9);
        return text + "\n";
    };
    const double f = camera.effectiveLength;
    const auto& d = camera.toImage;
    const auto& [px, py] = camera.principal;
    const auto& m = pose.rotation;
    const auto& k = camera.radial;
    // In units of f, the radial terms grow by f^2, f^4 and f^6: 1e-12 at f = 100000 becomes 0.01.
    // Tangential terms grow by f and change their sign, since they are of even degree and the axes
    // are reversed.
    return name + " " + numberText(view.columns()) + " " + numberText(view.rows()) + "\n" +
           row({-f * d[1], -f * d[2], d[0] + d[1] * px + d[2] * py}) +
           row({f * d[4], f * d[5], -(d[3] + d[4] * px + d[5] * py)}) + "0 0 1\n" +
           row({k[1] * f * f, k[2] * std::pow(f, 4), k[3] * std::pow(f, 6)}) +
           row({-f * camera.tangential[1], -f * camera.tangential[0]}) +
           row({pose.centre[0], pose.centre[1], pose.centre[2]}) + row({m[0], m[1], m[2]}) + row({m[3], m[4], m[5]}) +
           row({m[6], m[7], m[8]});
}

// Fits the place and the angles of a camera that has a local frame or another map. Lengths on the map aren't quite
// those on the ground, and the best fit makes up for that.
void fitToMap(const SensorView& view, SensorView::Pose& pose) {
    double ground = 0;
    check(view.frame()->get_AverageZ(&ground));
    // Takes 18 points, nine in the image at each of two heights, so that they don't lie in one
    // plane. With the ground at 100 and the camera at 1100, the upper ones are at 200. They start
    // as pixels with heights, and toMap turns them into places.
    std::vector<WKSPointZ> places;
    std::vector<Coord> image;
    for (const double height : {ground, ground + 0.1 * (pose.centre[2] - ground)})
        for (const double x : {0.1, 0.5, 0.9})
            for (const double y : {0.1, 0.5, 0.9}) {
                const Coord pixel{x * view.columns(), y * view.rows()};
                places.push_back({pixel.x, pixel.y, height});
                image.push_back(view.imageCoords(pixel));
            }
    view.toMap(places);
    auto camera = view.camera();
    // One place that can't be computed is enough to keep the pose as it was.
    if (!std::ranges::all_of(places, [](const WKSPointZ& p) { return std::isfinite(p.x + p.y + p.z); })) return;
    camera->resect(places, image);
    pose.centre = camera->camera.position;
    pose.rotation = camera->camera.polarity > 0 ? lookingForward(camera->camera.rotation) : camera->camera.rotation;
}

// Takes off GDAL's prefix for the first directory of a TIFF, which the plain path opens as well.
// Prefixes of other directories stay, because the path alone would lead to the wrong picture.
std::string fileOf(IUnknown* dataset) {
    std::string path = imagePathOf(dataset);
    constexpr std::string_view first = "GTIFF_DIR:1:";
    return equalNoCase(path.substr(0, first.size()), first) ? path.substr(first.size()) : path;
}

}  // namespace

// A prefix replaces the name altogether: "IMG_", 12 and "jpg" give "IMG_12.jpg". Without one,
// "a:b" gives "a b.jpg".
std::string ImageNaming::nameOf(int32_t id, std::string name) const {
    std::ranges::replace(name, ':', ' ');
    return (prefix.empty() ? name : prefix + numberText(id)) + (extension.empty() ? "" : ".") + extension;
}

void exportOrientations(const Job& job, IUnknown* source, IQueryFilter* filter, const std::string& path,
                        const ImageNaming& naming, bool withoutCalibration) {
    const CatalogImages images(source, filter, CatalogImages::byName);
    // The ending of the path alone chooses the form, and matrices take no notice of
    // withoutCalibration.
    const bool asMatrices = hasExtension(path, ".txt"), hasAlignment = images.table().schema().find("Alignment") >= 0;
    std::string text;
    if (asMatrices) {
        text =
            "fileName imageWidth imageHeight\ncamera matrix K[3x3]\nradial distortion[3x1]\n"
            "tangential distortion[2x1]\ncamera position t[3x1]\ncamera rotation R[3x3]\n"
            "camera model m = K[R | -Rt] X\n\n";
    } else {
        text =
            "Raster, ObjectID, SRS, PerspectiveX, PerspectiveY, PerspectiveZ, Omega, Phi, Kappa, FCS, CameraID, "
            "FocalLength, PixelSize, PrincipalX, PrincipalY, Radial, Tangential, A0, A1, A2, B0, B1, B2, NCols, NRows, "
            "AverageZ";
        text += hasAlignment ? ", Alignment\n" : "\n";
    }
    // Gets a line for each exported image, and so also tells at the end whether there was one.
    std::string names;
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(images.size()));
    for (const CatalogImage& image : images) {
        // Counts the image before it can be skipped, so that the progress still reaches its end.
        status.FireSteps();
        const auto dataset = image.dataset();
        if (!dataset) continue;
        // The camera's own map is used, unless it isn't projected, or isn't true to scale.
        SensorView view(dataset.get());
        if (!view.frame()) continue;
        const SpatialReference map = measuringMap({view.map(), images.reference()}, extentOf(image.footprint).centre());
        const bool isElsewhere = !(map == view.map());
        // Opens the image again, so that the pose and the reference in the table belong to the
        // same map.
        if (isElsewhere) view = SensorView(dataset.get(), map);
        auto pose = view.pose();
        if (!pose) continue;
        Ref<IGeodataXform> local;
        check(view.frame()->get_LSR(local.out()));
        if (isElsewhere || local) fitToMap(view, *pose);
        std::string name = naming.usesFiles() ? fileOf(dataset.get()) : naming.nameOf(image.id, image.name);
        if (name.empty()) name = image.name;
        const Exported exported{image, name, view, *pose, ExportedCamera(*view.frame())};
        text += asMatrices ? matrixLines(exported) : tableLine(exported, hasAlignment, withoutCalibration);
        names += name + "\n";
    }
    // Comes before either file is written, so earlier ones survive an export without any result.
    if (names.empty()) fail(E_INVALIDARG, "No frame camera took any of these images.");
    if (asMatrices) replaceFile(joinPath(splitPath(absolutePath(path)).folder, "image_list.txt"), names);
    replaceFile(path, text);
}

void exportSensorModels(const Job& job, IUnknown* source, IQueryFilter* filter, const std::string& path,
                        const ImageNaming& naming) {
    const CatalogImages images(source, filter, CatalogImages::byName);
    std::string text;
    JsonText out([&](std::string_view block) { text += block; }, true);
    Variant type;
    // The type is optional, and without the property it is written as an empty text or whatever an
    // unset variant gives.
    if (const auto properties = queryAs<IRasterKeyProperties>(source))
        properties->GetProperty(Bstr("ImageType"), type.out());
    const auto options = newPropertySet();
    setProperty(options.get(), "_NOCPT", true);
    out.start('{');
    out.put("Sensor Type", type.text());
    out.putRaw("Spatial Reference", toJson(newReference(images.reference()).get(), options.get()));
    out.start('[', "Images");
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(images.size()));
    for (const CatalogImage& image : images) {
        status.FireSteps();
        const auto dataset = image.dataset();
        Ref<IGeodataXform> xform;
        if (const auto placed = dataset.query<IGeoDataset2>()) check(placed->get_GeodataXform(xform.out()));
        // Images without a sensor model are left out. If none has one, the list is empty and the
        // file is written all the same.
        if (!innerXform<ISensorXform>(xform.get())) continue;
        std::string name;
        if (naming.usesFiles()) {
            name = imagePathOf(dataset.get());
            // Unlike in exportOrientations, the catalog's name is no substitute here.
            if (name.empty()) fail(E_INVALIDARG, image.name + " comes from no file.");
        } else {
            // Follows the slashes of the folder: "C:\a" goes on with a backslash, "/data/a" with a
            // slash.
            const bool isForeign = naming.folder.empty() || naming.folder.find('\\') != std::string::npos;
            name = naming.folder + (isForeign ? "\\" : "/") + naming.nameOf(image.id, image.name);
        }
        Json model = parseJson(toJson(xform.get(), options.get()));
        model["Image Path"] = name;
        out.start('{');
        // Bytes that aren't valid UTF-8 are replaced, where the library would otherwise throw and
        // end the export.
        out.putRaw("SensorModel", model.dump(-1, ' ', false, Json::error_handler_t::replace));
        out.end('}');
    }
    out.end(']');
    out.end('}');
    replaceFile(path, text);
}

}  // namespace vexa
