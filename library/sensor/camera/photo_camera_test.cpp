#include "sensor/camera/photo_camera.h"

#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// A drone 50 m above a lake shore, 36 mm of film wide by 36 mm in front of it: as wide as it is high.
TEST(PhotoCamera, standsWhereThePhotoSays) {
    const std::map<std::string, std::string> exif{{"EXIF_Make", "Lumo"},
                                                  {"EXIF_Model", "300"},
                                                  {"EXIF_GPSLatitude", "(46) (30) (36)"},
                                                  {"EXIF_GPSLatitudeRef", "N"},
                                                  {"EXIF_GPSLongitude", "(92) (0) (0)"},
                                                  {"EXIF_GPSLongitudeRef", "W"},
                                                  {"EXIF_GPSAltitude", "(250.5)"},
                                                  {"EXIF_FocalLength", "(4)"},
                                                  {"EXIF_FocalLengthIn35mmFilm", "36"}};
    struct Case {
        const char* xmp;
        double heading, width, ground;  // of the image's upper edge
    } cases[] = {
        {"<a:GimbalPitchDegree>-90.00</a:GimbalPitchDegree><a:GimbalYawDegree>+90.00</a:GimbalYawDegree>"
         "<a:RelativeAltitude>+50.0</a:RelativeAltitude>",
         90, 50, 200.5},
        {"<D b:RelativeAltitude=\"+50.0\" b:GimbalYawDegree=\"-90\" b:GimbalPitchDegree=\"-90\">", -90, 50, 200.5},
        {"", 0, 300, -49.5},
    };
    for (const Case& one : cases) {
        const auto camera = PhotoCamera::read(exif, one.xmp, 1000, 500);
        ASSERT_TRUE(camera);
        const auto xform = create<IFrameXform5>(classes::FrameXform);
        camera->define(*xform);
        double ground = 0;
        ASSERT_EQ(xform->get_AverageZ(&ground), S_OK);
        EXPECT_NEAR(ground, one.ground, 1e-9);
        WKSPoint points[]{{499.5, -249.5}, {499.5, 250.5}, {-0.5, -249.5}, {999.5, -249.5}};
        ASSERT_EQ(xform->Transform(TransformForward, 4, points), S_OK);
        const Projection toDegrees(SpatialReference::fromCode(32615), SpatialReference::fromCode(4326));
        const Coord middle = toDegrees.apply(Coord{points[0].x, points[0].y}),
                    up = toDegrees.apply(Coord{points[1].x, points[1].y});
        EXPECT_NEAR(middle.x, -92, 1e-7);
        EXPECT_NEAR(middle.y, 46.51, 1e-7);
        const double east = (up.x - middle.x) * std::cos(46.51 * M_PI / 180), north = up.y - middle.y;
        EXPECT_NEAR(std::atan2(east, north) * 180 / M_PI, one.heading, 0.3) << "from true north";
        EXPECT_NEAR(std::hypot(points[3].x - points[2].x, points[3].y - points[2].y), one.width, 1e-6);
    }
    EXPECT_FALSE(PhotoCamera::read({{"EXIF_FocalLength", "(4)"}}, "", 1000, 500)) << "no place";
}

}  // namespace
}  // namespace vexa
