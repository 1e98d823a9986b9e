/*
 * Checks the transform that leads from the pixels of a camera on a platform to the ground and
 * back. cameraOf turns a View into a camera that is ready for use, and moved sends a single point
 * through a transform. The results are held against a frame camera of the same geometry, against
 * the way there and back, and against figures worked out independently, such as the distance of
 * the horizon. Other cases cover points that can't be seen, heights measured in the image, refused
 * settings and storage. In image space y grows upwards, so the rows below the first have negative
 * y.
 */
#include <vexa/camera.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/geodesy.h"
#include "platform/geometry/objects.h"
#include "sensor/camera/platform_camera.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace vexa {
namespace {

constexpr double degree = std::numbers::pi / 180;

// The place is longitude and latitude in degrees, the altitude is in metres and the other five
// numbers are angles in degrees. With pitch and roll at 0, a dip of -90 looks straight down.
struct View {
    Coord place;
    double altitude, heading, pitch, roll, azimuth, dip;
};
// 1001 by 801 pixels over 60 degrees. The camera's axis doesn't go through the middle of the image.
Ref<ICameraXform> cameraOf(const View& view) {
    const auto camera = create<ICameraXform>(classes::CameraXform);
    // The size has to come first, because SetFieldOfView fails without it. The offsets move the
    // principal point from the middle pixel 500, -400 to 512, -407, which the tests below use as
    // the camera's axis.
    EXPECT_EQ(camera->SetCameraGeometry(1001, 801, 12, -7), S_OK);
    EXPECT_EQ(camera->SetFieldOfView(60, 0), S_OK);
    EXPECT_EQ(camera->SetRelativeOrientation(view.azimuth, view.dip), S_OK);
    // The setter takes roll, pitch and heading, the reverse of their order in View.
    EXPECT_EQ(camera->SetPlatformAttitude(view.roll, view.pitch, view.heading), S_OK);
    EXPECT_EQ(camera->SetPlatformPosition(view.place.x, view.place.y, view.altitude), S_OK);
    return camera;
}
// Forward leads from the image to the ground, reverse from the ground to the image. For the
// camera, z on the way forward is the height of the ground at which the pixel is to land. A point
// that the camera can't see still has to give S_OK; its coordinates come back as NaN.
WKSPointZ moved(const Ref<IGeodataXform>& xform, vexaTransformDirection direction, WKSPointZ point) {
    EXPECT_EQ(xform.query<IGeodataXform2>()->Transform3D(direction, 1, &point), S_OK);
    return point;
}

// A FrameXform with the same camera, in metres east, north and up of the platform, gives the same places.
TEST(CameraXform, AgreesWithTheFrameCamera) {
    // Both views need heading 0 and dip -90, since the frame below is given only pitch, roll and
    // azimuth.
    const View views[] = {{{11, 47}, 1500, 0, 8, -12, 75, -90}, {{-70, -45}, 900, 0, -20, 15, -130, -90}};
    for (const View& view : views) {
        const Ref<ICameraXform> camera = cameraOf(view);
        const auto frame = create<IFrameXform5>(classes::FrameXform);
        // Puts the film's origin at the principal point: -512 + 512 = 0 and 407 - 407 = 0. The
        // scale is 1, so film units are pixels.
        const Variant film(std::vector<double>{-512, 1, 0, 407, 0, 1});
        ASSERT_EQ(frame->DefineInteriorOrientation(TransformForward, film.get()), S_OK);
        // Half the width, 500.5 pixels, spans 30 degrees. That makes about 867 pixels, the same
        // unit as on the film.
        ASSERT_EQ(frame->put_FocalLength(500.5 / std::tan(30 * degree)), S_OK);
        ASSERT_EQ(frame->PutOrientationAngles(view.pitch, view.roll, -view.azimuth, VARIANT_TRUE), S_OK);
        ASSERT_EQ(frame->putref_SensorPosition(newPoint({0, 0}, 0.0).get()), S_OK);

        const double lon = view.place.x * degree, lat = view.place.y * degree;
        const Geocentric platform = toGeocentric({view.place.x, view.place.y, view.altitude});
        // Longitude and latitude are offsets from the platform, but the height is absolute: in the
        // first view the first point lies 1500 m below the camera.
        for (const Geodetic off : {Geodetic{0, 0, 0}, {0.004, 0.001, 300}, {-0.003, -0.002, 120}}) {
            const WKSPointZ place{view.place.x + off.longitude, view.place.y + off.latitude, off.height};
            const Geocentric there = toGeocentric({place.x, place.y, place.z});
            // The difference of the geocentric positions is turned into east, north and up at the
            // platform. out is its part in the equatorial plane along the platform's meridian, and
            // north and up are then mixed from out and z by the latitude.
            const double x = there[0] - platform[0], y = there[1] - platform[1], z = there[2] - platform[2],
                         out = x * std::cos(lon) + y * std::sin(lon);
            const WKSPointZ local{y * std::cos(lon) - x * std::sin(lon), z * std::cos(lat) - out * std::sin(lat),
                                  out * std::cos(lat) + z * std::sin(lat)};
            const WKSPointZ pixel = moved(camera, TransformReverse, place),
                            same = moved(frame, TransformReverse, local);
            EXPECT_NEAR(pixel.x, same.x, 1e-5);
            EXPECT_NEAR(pixel.y, same.y, 1e-5);
        }
    }
}

TEST(CameraXform, LeadsToTheGroundAndBack) {
    // Besides a plain view straight down, these cover a camera right beside the 180 degree
    // meridian, an oblique one with all angles in play, and one a hundredth of a degree from the
    // south pole.
    const View views[] = {{{0, 0}, 1000, 0, 0, 0, 0, -90},
                          {{179.999, 52}, 3000, 200, 3, 5, 20, -50},
                          {{-60, -45}, 8000, -75, -10, 30, 0, -70},
                          {{20, -89.99}, 2500, 130, 0, 0, 90, -45}};
    for (const View& view : views) {
        const Ref<ICameraXform> camera = cameraOf(view);
        for (const WKSPointZ pixel : {WKSPointZ{512, -407, 0}, {0, 0, 400}, {1000, -30, 0}, {140, -800, -50}}) {
            const WKSPointZ ground = moved(camera, TransformForward, pixel);
            EXPECT_EQ(ground.z, pixel.z);
            const WKSPointZ back = moved(camera, TransformReverse, ground);
            EXPECT_NEAR(back.x, pixel.x, 0.01);
            EXPECT_NEAR(back.y, pixel.y, 0.01);
        }
    }
    const WKSPointZ below = moved(cameraOf(views[0]), TransformForward, {512, -407, 0});
    EXPECT_NEAR(below.x, 0, 1e-9);
    EXPECT_NEAR(below.y, 0, 1e-9);
    const View turned{{0, 0}, 1000, 90, 0, 0, 0, -90};  // heading east: the right edge of the image lies in the south
    // Pixel 900 lies 388 columns right of the axis, which from 1000 m is about 388 / 867 * 1000 =
    // 448 m, or 0.004 degrees south.
    EXPECT_LT(moved(cameraOf(turned), TransformForward, {900, -407, 0}).y, -0.001);
}

TEST(CameraXform, SeesNeitherTheSkyNorWhatIsBehind) {
    const Ref<ICameraXform> camera = cameraOf({{10, 0}, 1000, 0, 0, 0, 0, -5});  // looks north, nearly level
    // The first pixel is 407 rows above the axis, about 25 degrees, and so looks some 20 degrees
    // above the level. The second is 393 rows below the axis and meets the ground in the north.
    WKSPoint points[] = {{500, 0}, {500, -800}};
    ASSERT_EQ(camera->Transform(TransformForward, 2, points), S_OK);
    EXPECT_TRUE(std::isnan(points[0].x));
    EXPECT_GT(points[1].y, 0);
    EXPECT_TRUE(std::isnan(moved(camera, TransformReverse, {10, -0.02, 0}).x));

    // The footprint ends at the horizon.
    Ref<IGeometry> footprint;
    const Ref<IEnvelope> image = newEnvelope({0, -800, 1000, 0});
    ASSERT_EQ(camera.query<IGeodataXform2>()->ComputeFootprint(TransformForward, image.query<IGeometry>().get(), 40,
                                                               footprint.out()),
              S_OK);
    const Shape shape = shapeOf(footprint.get());
    EXPECT_EQ(shape.points.size(), 41);
    // The line of sight touches the earth where cos(angle) = radius / (radius + altitude). For
    // 1000 m above the equator that is about 1.01 degrees.
    const double horizon = std::acos(6378137 / 6379137.0) / degree;
    double farthest = 0;
    for (const Coord p : shape.points) farthest = std::max(farthest, std::hypot(p.x - 10, p.y));
    EXPECT_NEAR(farthest, horizon, 0.05);
    Ref<IEnvelope> extent;
    ASSERT_EQ(camera->get_ImageExtent(extent.out()), S_OK);
    EXPECT_GT(boxOf(extent.get()).yMax, 0.8 * horizon);
}

TEST(CameraXform, MeasuresWhatStandsUpright) {
    const Ref<ICameraXform> camera = cameraOf({{8, 50}, 500, 30, 2, -3, 10, -35});
    const WKSPointZ foot = moved(camera, TransformForward, {450, -500, 0});
    // Raising the foot by 25 m at the same place gives the pixel of the top, so the height to be
    // measured is known beforehand.
    const WKSPointZ top = moved(camera, TransformReverse, {foot.x, foot.y, 25});
    WKSPoint from{450, -500}, to{top.x, top.y};
    double height = 0, exactness = 0;
    ASSERT_EQ(camera->MeasureHeight(&from, &to, &height, &exactness), S_OK);
    EXPECT_NEAR(height, 25, 0.02);
    // The expected exactness is half a pixel in metres: 25 m divided by the rows between foot and
    // top, times 0.5. Over 50 rows it would be 0.25 m.
    EXPECT_NEAR(exactness, 0.5 * 25 / (top.y + 500), 0.1);
    // The image's top row is y = 0, so y = 100 lies above the image.
    WKSPoint outside{450, 100};
    EXPECT_EQ(camera->MeasureHeight(&from, &outside, &height, &exactness), E_INVALIDARG);
}

TEST(CameraXform, TakesOnlyWhatIsPossible) {
    const auto camera = create<ICameraXform>(classes::CameraXform);
    WKSPoint any{1, 1};
    EXPECT_EQ(camera->Transform(TransformForward, 1, &any), E_FAIL);
    EXPECT_EQ(camera->SetFieldOfView(60, 0), E_FAIL);  // the image has no size yet
    EXPECT_EQ(camera->SetCameraGeometry(1920, 1080, 0, 0), S_OK);
    EXPECT_EQ(camera->SetFieldOfView(60, 0), S_OK);
    double vertical = 0;
    EXPECT_EQ(camera->get_VerticalFOV(&vertical), S_OK);
    // The vertical angle follows from the ratio of the sides, 60 * 1080 / 1920, and not from the
    // tangents, which would give about 36 degrees.
    EXPECT_EQ(vertical, 33.75);
    EXPECT_EQ(camera->SetFieldOfView(180, 0), E_FAIL);
    EXPECT_EQ(camera->SetPlatformPosition(0, 0, 0), E_FAIL);
    EXPECT_EQ(camera->SetPlatformPosition(181, 0, 10), E_FAIL);
    EXPECT_EQ(camera->SetPlatformAttitude(0, 0, 360.5), E_FAIL);
    EXPECT_EQ(camera->SetRelativeOrientation(0, 90.5), E_FAIL);
    // The limits themselves are allowed, here -90 and below -360.
    EXPECT_EQ(camera->SetRelativeOrientation(0, -90), S_OK);
    EXPECT_EQ(camera->SetPlatformAttitude(0, 0, -360), S_OK);
    // Size, field of view and angles are set by now, but both positions were refused, so the
    // camera still can't transform.
    EXPECT_EQ(camera->Transform(TransformForward, 1, &any), E_FAIL);
    EXPECT_EQ(camera->SetPlatformPosition(0, 0, 10), S_OK);
    EXPECT_EQ(camera->Transform(TransformForward, 1, &any), S_OK);
    EXPECT_EQ(camera->Reset(), S_OK);
    EXPECT_EQ(camera->Transform(TransformForward, 1, &any), E_FAIL);

    PlatformCamera damaged;  // a camera as a damaged document may hold it
    damaged.columns = 1e300;
    // The callback does nothing, so the Failure has to come from topRowsWithGround itself.
    EXPECT_THROW(topRowsWithGround(damaged, [](std::span<WKSPointZ>) {}), Failure);
}

TEST(CameraXform, IsStoredWithAllThatFollows) {
    const Ref<ICameraXform> camera = cameraOf({{-60, -45}, 8000, -75, -10, 30, 0, -70});
    const double radii[] = {1, 2, 3};
    ASSERT_EQ(camera->SetRadialDistortions(radii, radii, 3), S_OK);
    Ref<IVariantArray> derived;
    int32_t count = 0;
    ASSERT_EQ(camera->GetDerivedParameters(derived.out()), S_OK);
    ASSERT_EQ(derived->get_Count(&count), S_OK);
    EXPECT_EQ(count, 28);
    checkPersisted(camera);

    // Old documents lack the platform's position in space. It is computed from longitude, latitude and altitude.
    const Ref<IBlobStream> memory = newMemoryStream();
    ASSERT_EQ(memory.query<IDocumentVersion>()->put_DocumentVersion(7), S_OK);
    ASSERT_EQ(camera.query<IPersistStream>()->Save(memory.get(), 0), S_OK);
    ASSERT_EQ(memory->Seek(0, IStream::FromStart, nullptr), S_OK);
    const auto loaded = create<ICameraXform>(classes::CameraXform);
    ASSERT_EQ(loaded.query<IPersistStream>()->Load(memory.get()), S_OK);
    const WKSPointZ ground = moved(camera, TransformForward, {100, -200, 50}),
                    same = moved(loaded, TransformForward, {100, -200, 50});
    // Exact equality is meant: the position computed on loading has to lead to the very same
    // ground point as the camera that was saved.
    EXPECT_EQ(same.x, ground.x);
    EXPECT_EQ(same.y, ground.y);
}

}  // namespace
}  // namespace vexa
