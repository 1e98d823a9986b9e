/*
 * Checks the camera that a photo's EXIF and XMP give, mostly by what a camera model answers once
 * that camera is defined in it. Most tests feed texts to `fromMetadata`, let `define` fill a newly
 * created model and read the model back, so that parsing, units and signs are tested in one go.
 * The last test stops at the parsed camera, as it is about the choice between sources for the
 * lens. The tests share no state, and their cases are tables in which 0 or -1 stands for a value
 * that isn't known.
 */
#include "sensor/camera/photo_camera.h"

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/geometry/projection.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// A drone 50 m above a lake shore. Film width and focal length are 36 mm, so the image is as wide as the drone is high.
TEST(PhotoCamera, StandsWhereThePhotoSays) {
    // The latitude is 46 + 30/60 + 36/3600 = 46.51 degrees, and W makes the longitude -92. The
    // film is 36000 * 4 / 36 = 4000 micrometres long, so a pixel of a photo with 1000 columns has
    // 4 micrometres and the focal length is 1000 pixels.
    const std::map<std::string, std::string> exif{{"EXIF_Make", "Lumo"},
                                                  {"EXIF_Model", "300"},
                                                  {"EXIF_GPSLatitude", "(46) (30) (36)"},
                                                  {"EXIF_GPSLatitudeRef", "N"},
                                                  {"EXIF_GPSLongitude", "(92) (0) (0)"},
                                                  {"EXIF_GPSLongitudeRef", "W"},
                                                  {"EXIF_GPSAltitude", "(250.5)"},
                                                  {"EXIF_FocalLength", "(4)"},
                                                  {"EXIF_FocalLengthIn35mmFilm", "36"}};
    // The ground is the GPS altitude less the height above ground: 250.5 - 50 = 200.5, or 250.5 -
    // 300 = -49.5 where the height is missing or negative. With the calibration, a pixel has 4000
    // / 2200 * 2000 / 1000 = 3.64 micrometres instead of 4, hence the division by 1.1. Without a
    // heading the image points to grid north, which here, a degree east of the zone's central
    // meridian, lies about sin(46.51°) = 0.7 degrees east of true north.
    struct Case {
        const char* xmp;
        double heading, width, ground;  // heading and width of the image's upper edge, and its height
    } cases[] = {
        {"<a:GimbalPitchDegree>-90.00</a:GimbalPitchDegree><a:GimbalYawDegree>+90.00</a:GimbalYawDegree>"
         "<a:RelativeAltitude>+50.0</a:RelativeAltitude>",
         90, 50, 200.5},
        {"<D b:RelativeAltitude=\"+50.0\" b:GimbalYawDegree=\"-90\" b:GimbalPitchDegree=\"-90\">", -90, 50, 200.5},
        {"<D Camera:Yaw=\"90\" b:AboveGroundAltitude=\"50\">", 90, 50, 200.5},
        // The calibration counts pixels of the camera, which has twice as many.
        {"<D b:GimbalYawDegree=\"90\" b:RelativeAltitude=\"50\" b:CalibratedFocalLength=\"2200\" "
         "b:CalibratedOpticalCenterX=\"1000\" b:CalibratedOpticalCenterY=\"500\">",
         90, 50 / 1.1, 200.5},
        {"", 0.7, 300, -49.5},  // heading in grid north
        {"<D b:RelativeAltitude=\"-12.0\">", 0.7, 300, -49.5},
    };
    for (const Case& one : cases) {
        const auto camera = PhotoCamera::fromMetadata(exif, one.xmp, 1000, 500);
        const auto xform = create<IFrameXform5>(classes::FrameXform);
        camera.define(*xform);
        double ground = 0;
        ASSERT_EQ(xform->get_AverageZ(&ground), S_OK);
        EXPECT_NEAR(ground, one.ground, 1e-9);
        // Whole numbers are the centres of pixels, and rows count downwards from 0 to -499. The
        // points are the middle of the image, a place 500 pixels above it for the direction, and
        // the left and right ends of the middle line, half a pixel beyond the outer centres.
        WKSPoint points[]{{499.5, -249.5}, {499.5, 250.5}, {-0.5, -249.5}, {999.5, -249.5}};
        // Overwrites the points with their places on the ground, in metres of the UTM zone.
        ASSERT_EQ(xform->Transform(TransformForward, 4, points), S_OK);
        const Projection toDegrees(SpatialReference::fromCode(32615), SpatialReference::fromCode(4326));
        const Coord middle = toDegrees.apply(Coord{points[0].x, points[0].y}),
                    up = toDegrees.apply(Coord{points[1].x, points[1].y});
        // The camera looks straight down, so the middle of the image has to lie right below it,
        // here to about a centimetre.
        EXPECT_NEAR(middle.x, -92, 1e-7);
        EXPECT_NEAR(middle.y, 46.51, 1e-7);
        // A degree of longitude is shorter than one of latitude by the cosine of the latitude.
        // Without this factor the angle would be wrong for directions between the axes.
        const double east = (up.x - middle.x) * std::cos(46.51 * M_PI / 180), north = up.y - middle.y;
        EXPECT_NEAR(std::atan2(east, north) * 180 / M_PI, one.heading, 0.3) << "from true north";
        EXPECT_NEAR(std::hypot(points[3].x - points[2].x, points[3].y - points[2].y), one.width, 1e-6);
    }
}

TEST(PhotoCamera, KnowsNoAngleWithoutAHeading) {
    std::map<std::string, std::string> exif{{"EXIF_GPSLatitude", "(46) (30) (36)"},
                                            {"EXIF_GPSLongitude", "(92) (0) (0)"},
                                            {"EXIF_FocalLengthIn35mmFilm", "36"}};
    // The second round adds a heading of exactly 0, which must not pass for a missing one. The
    // angles still differ from 0 then, as the place lies a degree off the central meridian of its
    // zone and `define` turns the heading to grid north.
    for (const bool told : {false, true}) {
        if (told) exif["EXIF_GPSImgDirection"] = "(0)";
        const auto xform = create<IFrameXform5>(classes::FrameXform);
        PhotoCamera::fromMetadata(exif, "", 1000, 500).define(*xform);
        double omega = 1, phi = 1, kappa = 1, deviation = 0;
        ASSERT_EQ(xform->QueryOrientationAngles(&omega, &phi, &kappa, nullptr), S_OK);
        ASSERT_EQ(xform->get_APrioriAccuracyKappa(&deviation), S_OK);
        EXPECT_EQ(omega == 0 && phi == 0 && kappa == 0, !told);
        // `define` sets 180 only without a heading; -1 is what the model holds if nobody sets it.
        EXPECT_EQ(deviation, told ? -1 : 180);
    }
}

TEST(PhotoCamera, TellsHowExactlyCorrectedPlacesAreKnown) {
    const std::map<std::string, std::string> exif{{"EXIF_GPSLatitude", "(46) (30) (36)"},
                                                  {"EXIF_GPSLongitude", "(92) (0) (0)"},
                                                  {"EXIF_FocalLengthIn35mmFilm", "36"}};
    constexpr double unknown = -1;
    // A corrected place gets at least 0.05 m, so 0.0105 and 0.0138 are raised while 0.21 stays.
    // The third case has plausible deviations but another flag, so they aren't read. The last has
    // the right flag, but one value is missing, one is 0 and one isn't below a metre.
    const std::pair<const char*, Vector3> cases[]{
        {"", {unknown, unknown, unknown}},
        {"<D b:RtkFlag=\"50\" b:RtkStdLon=\"0.0105\" b:RtkStdLat=\"0.0138\" b:RtkStdHgt=\"0.21\">", {0.05, 0.05, 0.21}},
        {"<b:RtkFlag>16</b:RtkFlag><b:RtkStdLon>0.9</b:RtkStdLon><b:RtkStdHgt>0.9</b:RtkStdHgt>",
         {unknown, unknown, unknown}},
        {"<D b:RtkFlag=\"50\" b:RtkStdLat=\"0.0000\" b:RtkStdHgt=\"9999.0\">", {unknown, unknown, unknown}},
    };
    for (const auto& [xmp, expected] : cases) {
        SCOPED_TRACE(xmp);
        const auto xform = create<IFrameXform5>(classes::FrameXform);
        PhotoCamera::fromMetadata(exif, xmp, 1000, 500).define(*xform);
        Vector3 found{};
        ASSERT_EQ(xform->get_APrioriAccuracyX(&found[0]), S_OK);
        ASSERT_EQ(xform->get_APrioriAccuracyY(&found[1]), S_OK);
        ASSERT_EQ(xform->get_APrioriAccuracyZ(&found[2]), S_OK);
        EXPECT_EQ(found, expected);
    }
}

// A photo of 1000 x 500 pixels by a camera of a kind whose focal length is designed to be 1000 pixels.
TEST(PhotoCamera, TellsTheFocalLengthThatWasMeasuredInItsLens) {
    const std::map<std::string, std::string> place{{"EXIF_GPSLatitude", "(46)"},
                                                   {"EXIF_GPSLongitude", "(92)"},
                                                   {"EXIF_FocalLength", "(5)"},
                                                   {"EXIF_FocalLengthIn35mmFilm", "36"}};
    // These are pieces of one element, left open so that cases can append attributes. The optical
    // centre is half of 1000 x 500, which shows that the photo is whole, and the expected length
    // is the mean of both axes, (1030.5 + 1025.5) / 2 = 1028.
    const std::string design =
                          "<D b:CalibratedFocalLength=\"1000\" b:CalibratedOpticalCenterX=\"500\" "
                          "b:CalibratedOpticalCenterY=\"250\" ",
                      lens = "b:DewarpData=\"2022-03-02;1030.5,1025.5,-19.0,-11.4,-0.42,0.36,0.004,0.004,-0.26\" ",
                      isCorrected = "b:RtkFlag=\"50\" b:RtkStdHgt=\"0.02\" ";
    // Among the damaged texts, those with `c:d` make sure that reading ends at the closing quote
    // and takes no semicolon or comma from the next attribute. The last ones can be split into two
    // lengths, but at least one is too far from the usual 1000 pixels: the logarithm of their
    // ratio has to stay below 0.1, while 2000 gives 0.69.
    struct Case {
        std::string xmp;
        double pixels = 0;  // 0: not told
        int32_t columns = 1000, rows = 500;
        const char* zoom = "(0)";
    } cases[] = {
        {design + lens + isCorrected, 1028},
        {"<b:RtkFlag>50</b:RtkFlag><b:CalibratedOpticalCenterX>500</b:CalibratedOpticalCenterX>"
         "<b:CalibratedOpticalCenterY>250</b:CalibratedOpticalCenterY><b:DewarpData>2022-03-02;1030,1026</b:DewarpData>"
         "<b:DewarpFlag>0</b:DewarpFlag>",
         1028},
        {design + lens},
        {design + isCorrected},
        // What was measured doesn't hold for photos that were scaled, cropped, zoomed or straightened.
        {design + lens + isCorrected, 0, 500, 250},
        {design + lens + isCorrected, 0, 1000, 400},
        {design + lens + isCorrected, 0, 1000, 500, "(1.05)"},
        {design + lens + isCorrected + "b:DewarpFlag=\"1\""},
        // Damaged or absurd texts
        {design + isCorrected + "b:DewarpData=\"\""},
        {design + isCorrected + "b:DewarpData"},
        {design + isCorrected + "b:DewarpData=\"2022-03-02;"},
        {design + isCorrected + "b:DewarpData=\"1030,1026\" c:d=\"1;1030,1026\""},
        {design + isCorrected + "b:DewarpData=\"2022-03-02;1030\" c:d=\",1026\""},
        {design + isCorrected + "b:DewarpData=\"2022-03-02;nan,nan\""},
        {design + isCorrected + "b:DewarpData=\"2022-03-02;0,0,0,0,0\""},
        {design + isCorrected + "b:DewarpData=\"2022-03-02;-1030,-1026\""},
        {design + isCorrected + "b:DewarpData=\"2022-03-02;1030,1e300\""},
        {design + isCorrected + "b:DewarpData=\"2022-03-02;2000,2000\""},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.xmp);
        auto exif = place;
        exif["EXIF_DigitalZoomRatio"] = one.zoom;
        const PhotoCamera camera = PhotoCamera::fromMetadata(exif, one.xmp, one.columns, one.rows);
        const auto xform = create<IFrameXform5>(classes::FrameXform);
        camera.define(*xform);
        Variant measured;
        const bool isTold = xform->GetCustomProperty(Bstr(measuredFocalLength), measured.out()) == S_OK;
        // The property is in micrometres, like the film, so dividing by the pixel size gives
        // pixels. A property that isn't set counts as 0.
        EXPECT_NEAR(isTold ? measured.as<double>() / camera.pixel : 0, one.pixels, 1e-6);
        // The measured length is told besides the usual one and must not replace it. The film
        // keeps its size, so the usual length in pixels follows the number of columns, also for
        // the photo with 500.
        EXPECT_NEAR(camera.focalLength / camera.pixel, one.columns, 1e-6) << "that of all cameras of this kind";
    }
}

TEST(PhotoCamera, FindsItsLensInWhateverThePhotoTells) {
    const std::map<std::string, std::string> place{{"EXIF_GPSLatitude", "(46)"}, {"EXIF_GPSLongitude", "(92)"}};
    // The cases follow the order in which sources are tried. In the second, 4000 columns at 4000 a
    // centimetre make a film of 10000 micrometres, thus 10 for each of the photo's 1000 columns,
    // and 5000 / 10 = 500. In the fourth only the camera database knows the film: 5472 columns of
    // 2.4 micrometres. The last has a focal length, but nothing that tells the film's size.
    struct Case {
        std::map<std::string, std::string> lens;
        double pixels;  // the focal length in pixels, for a photo of 1000 x 500; 0: not known
    } cases[] = {
        {{{"EXIF_FocalLength", "(5)"}, {"EXIF_FocalLengthIn35mmFilm", "36"}}, 1000},
        // The sensor has four times as many columns as the photo, 400 a millimetre.
        {{{"EXIF_FocalLength", "(5)"},
          {"EXIF_FocalPlaneXResolution", "(4000)"},
          {"EXIF_FocalPlaneResolutionUnit", "3"},
          {"EXIF_PixelXDimension", "2000"},
          {"EXIF_PixelYDimension", "4000"}},
         500},
        // The photo itself has 100 columns a millimetre, and doesn't repeat its size.
        {{{"EXIF_FocalLength", "(5)"}, {"EXIF_FocalPlaneXResolution", "(100)"}, {"EXIF_FocalPlaneResolutionUnit", "4"}},
         500},
        {{{"EXIF_FocalLength", "(8.8)"}, {"EXIF_Make", "DJI"}, {"EXIF_Model", "FC6310"}}, 8.8 / 2.4e-3 / 5.472},
        {{{"EXIF_FocalLength", "(5)"}, {"EXIF_Make", "Lumo"}, {"EXIF_Model", "300"}}, 0},
    };
    for (const Case& one : cases) {
        auto exif = place;
        exif.insert(one.lens.begin(), one.lens.end());
        if (one.pixels == 0) {
            EXPECT_THROW(PhotoCamera::fromMetadata(exif, "", 1000, 500), Failure);
            continue;
        }
        const PhotoCamera camera = PhotoCamera::fromMetadata(exif, "", 1000, 500);
        EXPECT_NEAR(camera.focalLength / camera.pixel, one.pixels, 1e-6);
    }
    // This lens is enough in the first case above, so only the missing position can be the reason
    // for the failure.
    EXPECT_THROW(PhotoCamera::fromMetadata(cases[0].lens, "", 1000, 500), Failure) << "no place";
}

}  // namespace
}  // namespace vexa
