/*
 * Checks the video camera's transformation between image pixels and ground places against an
 * independently computed camera, against plain geometry and against its own inverse. One helper
 * builds a camera from a pose and another sends single points through it: forward runs from pixel
 * to ground, reverse from ground to pixel. Image x grows to the right from the upper left corner
 * and y is negative downwards. Points that can't be mapped come back as NaN, so several tests read
 * the coordinates and not just the result code. Later tests turn to the camera's state: smoothing,
 * storing, comparing, assigning and use from several threads.
 */
#include <vexa/camera.h>

#include "platform/com/activation.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/geodesy.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "sensor/camera/video_state.h"
#include "xform/rpc_model.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <numbers>
#include <random>
#include <thread>

namespace vexa {
namespace {

// Radians in one degree. Poses and places are in degrees, so angles are multiplied by this before
// they go into the standard functions.
constexpr double degree = std::numbers::pi / 180;

// A pose in degrees. Roll, pitch and yaw turn the platform, azimuth and dip turn the camera
// relative to it. With a level platform, a dip of -90 looks straight down.
struct View {
    Geodetic place;
    double roll, pitch, yaw, azimuth, dip;
};
// A camera of 1000 by 800 pixels with an angle of view of 60 degrees.
Ref<ICameraXform2> cameraOf(const View& view, double groundHeight = 0) {
    const auto camera = create<ICameraXform2>(classes::CameraXform2);
    // These are EXPECT and not ASSERT, because ASSERT needs a function that returns void. A
    // failing setter is reported, but the camera is still handed back.
    EXPECT_EQ(camera->SetImageSize(1000, 800), S_OK);
    // The 60 degrees span the 1000 columns. Pixels are square, so the focal length is 500 /
    // tan(30°), about 866 pixels, and the 800 rows span about 49.6 degrees. Expected values
    // further down rest on this.
    EXPECT_EQ(camera->SetFieldOfView(60, 0), S_OK);
    EXPECT_EQ(camera->SetRelativeOrientation(view.azimuth, view.dip), S_OK);
    EXPECT_EQ(camera->SetPlatformAttitude(view.roll, view.pitch, view.yaw), S_OK);
    EXPECT_EQ(camera->SetPlatformPosition(view.place.longitude, view.place.latitude, view.place.height), S_OK);
    EXPECT_EQ(camera.query<ISensorXform>()->put_ConstantZ(groundHeight), S_OK);
    return camera;
}
// The point is a copy that is transformed in place and returned. Any success code passes, not just
// S_OK, so a caller that may ask for something out of sight has to check the result for NaN.
template<class Xform> WKSPointZ moved(const Ref<Xform>& xform, vexaTransformDirection direction, WKSPointZ point) {
    EXPECT_TRUE(succeeded(xform.template query<IGeodataXform2>()->Transform3D(direction, 1, &point)));
    return point;
}
// Besides an ordinary place these cover negative coordinates, a platform just west of the date
// line, and one close to the south pole, where a small step on the ground is a large step in
// longitude.
const View views[] = {{{11, 47, 1500}, 8, -12, 75, 0, -90},
                      {{-70, -45, 9000}, -20, 15, 230, -30, -60},
                      {{179.999, 52, 3000}, 3, 5, 200, 20, -50},
                      {{20, -89.99, 2500}, 0, 0, 130, 90, -45}};

// Agrees with CameraXform, whose projection is computed independently. Its origin is the centre of the first pixel, not
// the corner.
TEST(CameraXform2, SeesAsThePlatformCamera) {
    for (const View& view : views) {
        const Ref<ICameraXform2> video = cameraOf(view, 120);
        const auto camera = create<ICameraXform>(classes::CameraXform);
        ASSERT_EQ(camera->SetCameraGeometry(1000, 800, 0, 0), S_OK);
        ASSERT_EQ(camera->SetFieldOfView(60, 0), S_OK);
        ASSERT_EQ(camera->SetRelativeOrientation(view.azimuth, view.dip), S_OK);
        ASSERT_EQ(camera->SetPlatformAttitude(view.roll, view.pitch, view.yaw), S_OK);
        ASSERT_EQ(camera->SetPlatformPosition(view.place.longitude, view.place.latitude, view.place.height), S_OK);
        for (const Coord pixel : {Coord{500, -400}, {0, 0}, {1000, -30}, {140, -800}}) {
            // The pixel centre (500, -400) is (499.5, -399.5) when counted from the centre of the
            // first pixel, hence the half pixels. The ground height goes in as z for the platform
            // camera, while the video camera has it from its constant height.
            const WKSPointZ ground = moved(video, TransformForward, {pixel.x, pixel.y, 0}),
                            same = moved(camera, TransformForward, {pixel.x - 0.5, pixel.y + 0.5, 120});
            EXPECT_NEAR(ground.z, 120, 0.01);
            // Longitudes may differ by a full turn, as 180.001 and -179.999 do; the remainder
            // makes that 0. The cosine shrinks the difference to its length on the ground,
            // otherwise the view near the pole would miss the tolerance for no good reason.
            EXPECT_NEAR(std::remainder(ground.x - same.x, 360) * std::cos(same.y * degree), 0, 1e-9);
            EXPECT_NEAR(ground.y, same.y, 1e-9);
            const WKSPointZ back = moved(video, TransformReverse, ground);
            EXPECT_NEAR(back.x, pixel.x, 1e-5);
            EXPECT_NEAR(back.y, pixel.y, 1e-5);
        }
    }
}

TEST(CameraXform2, ShowsTheDateLineInOnePiece) {
    const Ref<ICameraXform2> video = cameraOf(views[2]);
    const auto camera = create<ICameraXform>(classes::CameraXform);
    check(camera->SetCameraGeometry(1000, 800, 0, 0));
    check(camera->SetFieldOfView(60, 0));
    check(camera->SetRelativeOrientation(0, -90));
    check(camera->SetPlatformAttitude(0, 0, 0));
    // The second platform stands just east of the date line, the first one just west of it, so the
    // ground they see is approached from both sides. From 3000 m, looking straight down, the image
    // reaches about 1.7 km to each side, far more than the distance to the line.
    check(camera->SetPlatformPosition(-179.999, 52, 3000));
    for (const auto& xform : {video.query<IGeodataXform>(), camera.query<IGeodataXform>()}) {
        const Ref<IEnvelope> extent = newEnvelope({0, -800, 1000, 0});
        ASSERT_EQ(xform->TransformExtent(TransformForward, extent.get()), S_OK);
        const Box2 box = boxOf(extent.get());
        // An extent torn at the date line would run from -180 to 180 and be nearly 360 wide.
        EXPECT_LT(box.width(), 1);
        // The eastern edge keeps a longitude above 180 instead of jumping to -180, and the way
        // back into the image has to accept such a longitude.
        WKSPoint east{box.xMax, box.centre().y};
        ASSERT_GT(east.x, 180);
        ASSERT_EQ(xform->Transform(TransformReverse, 1, &east), S_OK);
        EXPECT_TRUE(std::isfinite(east.x));
    }
}

TEST(CameraXform2, GivesPlacesInAnyReference) {
    const Ref<ICameraXform2> camera = cameraOf(views[0], 300);
    // Taken before the reference changes, so that the same pixel can be compared in degrees and in
    // metres.
    const WKSPointZ degrees = moved(camera, TransformForward, {200, -100, 0});
    ASSERT_EQ(camera->putref_SpatialReference(newReference(SpatialReference::fromCode(25832)).get()), S_OK);
    const WKSPointZ metres = moved(camera, TransformForward, {200, -100, 0});
    // Turns the projected place back into degrees with Projection alone, without the camera, so an
    // error in the camera's own conversion can't cancel out.
    Coord place{metres.x, metres.y};
    const Projection back(SpatialReference::fromCode(25832), SpatialReference::fromCode(4326));
    back.apply({&place, 1});
    EXPECT_NEAR(place.x, degrees.x, 1e-7);
    EXPECT_NEAR(place.y, degrees.y, 1e-7);
    // The ellipsoid lies about 47 m below sea level here, so a ground height of 300 m above the
    // ellipsoid reads as about 253 m in this reference.
    EXPECT_NEAR(degrees.z - metres.z, 47, 3) << "heights count from the sea there";
    EXPECT_NEAR(moved(camera, TransformReverse, metres).x, 200, 1e-3);
    EXPECT_EQ(camera->putref_SpatialReference(nullptr), E_POINTER);

    // The same platform with heights above the sea.
    const auto sensor = camera.query<ISensorXform>();
    ASSERT_EQ(sensor->put_CorrectGeoid(VARIANT_TRUE), S_OK);
    const Geodetic high = views[0].place;
    ASSERT_EQ(camera->Reset(), S_OK);
    ASSERT_EQ(camera->SetPlatformPosition(high.longitude, high.latitude, high.height), S_OK);
    double altitude = 0, constant = 0;
    ASSERT_EQ(camera->get_PlatformAltitude(&altitude), S_OK);
    EXPECT_NEAR(altitude, high.height, 1e-3);
    ASSERT_EQ(sensor->get_ConstantZ(&constant), S_OK);
    // The ground set to 300 earlier hasn't moved. It is now told as a height above the sea, about
    // 253.
    EXPECT_NEAR(300 - constant, 47, 3);
    ASSERT_EQ(sensor->put_CorrectGeoid(VARIANT_FALSE), S_OK);
    ASSERT_EQ(camera->get_PlatformAltitude(&altitude), S_OK);
    // The platform was placed at 1500 m above the sea. With the correction off, the same place
    // reads about 1547 m above the ellipsoid.
    EXPECT_NEAR(altitude - high.height, 47, 3);
    ASSERT_EQ(camera->Reset(), S_OK);
    ASSERT_EQ(camera->SetPlatformPosition(high.longitude, high.latitude, high.height), S_OK);

    double width = 1, height = 1;
    ASSERT_EQ(camera->TransformCellsize(TransformForward, &width, &height, nullptr), S_OK);
    // The platform is again 1500 m above the ellipsoid, 1200 m above the ground at 300. Looking
    // straight down, the image would cover 2 * 1200 * tan(30°), about 1386 m, so a pixel is about
    // 1.39 m wide. The tolerance is generous because the formula ignores any tilt.
    EXPECT_NEAR(width, 2 * 1200 * std::tan(30 * degree) / 1000, 0.5);
}

TEST(CameraXform2, TellsWhatItCannotSee) {
    const Ref<ICameraXform2> camera = cameraOf({{10, 0, 1000}, 0, -5, 0, 0, 0});  // looks north, nearly level
    // The upper edge looks about 24.8 degrees above the middle, so 19.8 degrees above level, into
    // the sky. The lower edge looks 29.8 degrees down and meets the ground about 1.7 km north. One
    // point without ground doesn't make the call fail or spoil the other point.
    WKSPoint points[] = {{500, 0}, {500, -800}};
    ASSERT_EQ(camera->Transform(TransformForward, 2, points), S_OK);
    EXPECT_TRUE(std::isnan(points[0].x));
    EXPECT_GT(points[1].y, 0);
    // About 2.2 km south of a camera that looks north.
    WKSPoint behind{10, -0.02};
    EXPECT_EQ(camera->Transform(TransformReverse, 1, &behind), S_BEHIND_CAMERA);
    EXPECT_TRUE(std::isnan(behind.x));
    const auto sensor = camera.query<ISensorXform2>();
    // A constant height of NaN means that there is none. The z of 0 in the point below doesn't
    // stand in for it, and the camera reports that it needs an elevation model.
    ASSERT_EQ(sensor->put_ConstantZ(NAN), S_OK);
    WKSPointZ high{10, 0.1, 0};
    EXPECT_EQ(sensor->MapToImage(1, &high), S_NO_GROUND_HEIGHT);
    VARIANT_BOOL needed = VARIANT_FALSE;
    EXPECT_EQ(sensor->get_RequireDEM(&needed), S_OK);
    EXPECT_TRUE(needed);
    double z = 0;
    EXPECT_EQ(sensor->GetNearestZ(10, 0, &z), E_NO_TERRAIN);
    // The missing terrain is reported even though the argument is null.
    EXPECT_EQ(camera->IsBelowTerrain(nullptr), E_NO_TERRAIN);
}

// Places well inside the image lie in the footprint, places well outside don't.
TEST(CameraXform2, FootprintsEndAtTheHorizon) {
    // The corners lie about 36.5 degrees from the middle. So at pitches -90 and -40 the whole
    // image shows ground whatever the roll, while at -15 and 0 part of it is sky and the footprint
    // has to end at the horizon.
    for (const double roll : {0, 30, 90, 180})
        for (const double pitch : {-90, -40, -15, 0}) {
            SCOPED_TRACE(std::to_string(roll) + " " + std::to_string(pitch));
            const Ref<ICameraXform2> camera = cameraOf({{10, 45, 2000}, roll, pitch, 40, 0, 0});
            Ref<IGeometry> footprint;
            ASSERT_EQ(camera.query<IGeodataXform2>()->ComputeFootprint(TransformForward, nullptr, 400, footprint.out()),
                      S_OK);
            const Shape shape = shapeOf(footprint.get());
            // 400 is the number of vertices asked for; the result may differ a little from it.
            EXPECT_NEAR(static_cast<double>(shape.points.size()), 400, 20);
            // The fixed seed gives the same places in each run, so a failure can be repeated.
            std::mt19937 random(1);
            std::uniform_real_distribution<double> part(0, 1);
            int seen = 0;
            for (int i = 0; i < 4000; ++i) {
                // The cube crowds the places around the platform, where the image is: half of them
                // lie within 1.3 / 8, about 0.16 degrees. The farthest are some 144 km away, not
                // far short of the horizon at about 160 km.
                const double way = 1.3 * std::pow(part(random), 3), direction = 360 * degree * part(random);
                // Dividing by the cosine of the latitude makes a step east as long on the ground
                // as the same step north.
                const Coord place{10 + way * std::sin(direction) / std::cos(45 * degree),
                                  45 + way * std::cos(direction)};
                // The place brings no height of its own, so the camera has to supply the ground
                // height.
                const WKSPointZ image = moved(camera, TransformReverse, {place.x, place.y, NAN});
                // Distance from the middle of the image in halves of its width and height, so 1 is
                // the border. Column 990 gives 0.98.
                const Coord off{std::fabs(image.x - 500) / 500, std::fabs(image.y + 400) / 400};
                const double most = std::max(off.x, off.y);
                // Places between 0.97 and 1.03 are left out, because the footprint is a polygon
                // that only approximates the border. A NaN fails this comparison and also the one
                // below it, which is negated for that reason, so places the camera can't see must
                // lie outside the footprint.
                if (most < 0.97) {
                    ++seen;
                    EXPECT_TRUE(containsPoint(shape, place)) << image.x << ' ' << image.y << " way " << way;
                } else if (!(most < 1.03)) {
                    EXPECT_FALSE(containsPoint(shape, place)) << image.x << ' ' << image.y << " way " << way;
                }
            }
            // Without this the test could pass with hardly any place inside the image.
            EXPECT_GT(seen, 20);
        }
    // Pitched up by 60 degrees, even the lower edge looks about 35 degrees above level, so there
    // is no ground to outline.
    Ref<IGeometry> none;
    EXPECT_EQ(cameraOf({{10, 45, 2000}, 0, 60, 0, 0, 0})
                  .query<IGeodataXform2>()
                  ->ComputeFootprint(TransformForward, nullptr, 40, none.out()),
              E_FAIL);
}

TEST(CameraXform2, ShapesPassBehindTheCamera) {
    const Ref<ICameraXform2> camera = cameraOf({{10, 45, 500}, 10, -20, 30, 0, 0});
    const Ref<ISpatialReference> degrees = newReference(SpatialReference::fromCode(4326, 115700));
    // One area around the camera and ahead of it, one to the side, one entirely behind it.
    const Box2 areas[] = {{9.98, 44.98, 10.02, 45.02}, {10.003, 44.9, 10.03, 45.03}, {9.9, 44.8, 10.1, 44.9}};
    for (const Box2& area : areas) {
        // Long edges need more vertices, because the earth is curved.
        const Shape outline = densified(polygonOf(area), 0.005);
        const Ref<IGeometry> polygon = newGeometry(outline, degrees.get());
        const auto points = polygon.query<IPointCollection>();
        const HRESULT result = camera->TransformPoints(TransformReverse, points.get());
        // When nothing lies in front of the camera, the call fails and must leave the geometry as
        // it was.
        if (&area == &areas[2]) {
            EXPECT_EQ(result, E_NOTHING_IN_FRONT);
            EXPECT_EQ(shapeOf(polygon.get()).points, outline.points);
            continue;
        }
        ASSERT_EQ(result, S_OK);
        const Shape shape = shapeOf(polygon.get());
        // The polygon went from ground to image; now pixels go the other way. A pixel lies in the
        // drawn polygon exactly when its ground place lies in the area. The grid has 34 by 27
        // pixels, and those that show sky are skipped.
        int inside = 0, outside = 0;
        for (double x = 5; x < 1000; x += 30)
            for (double y = -5; y > -800; y -= 30) {
                const WKSPointZ ground = moved(camera, TransformForward, {x, y, 0});
                if (std::isnan(ground.x)) continue;
                const bool isIn = area.contains({ground.x, ground.y});
                ++(isIn ? inside : outside);
                EXPECT_EQ(containsPoint(shape, {x, y}), isIn) << x << ' ' << y;
            }
        // Both answers must occur often enough, or a polygon that covers everything or nothing
        // could pass.
        EXPECT_GT(inside, 50);
        EXPECT_GT(outside, 50);
    }
}

// The border of a field runs from the image to a place behind the camera, or comes from there.
TEST(CameraXform2, LinesThatPassBehindTheCameraStayInTheirPlace) {
    const Ref<ICameraXform2> camera = cameraOf({{10, 45, 500}, 0, -20, 0, 0, 0});
    const Ref<ISpatialReference> degrees = newReference(SpatialReference::fromCode(4326, 115700));
    const Geodetic ahead{10.004, 45.02, 0}, behind{9.99, 44.99, 0};
    // Both directions are tried, since the line has to be cut once where it leaves the front of
    // the camera and once where it enters it.
    for (const auto& [from, to] : {std::pair(ahead, behind), {behind, ahead}}) {
        Shape line{.kind = ShapeKind::line, .z = {0, 0}};
        line.addPart(std::vector<Coord>{{from.longitude, from.latitude}, {to.longitude, to.latitude}});
        const Ref<IGeometry> geometry = newGeometry(line, degrees.get());
        ASSERT_EQ(camera->TransformPoints(TransformReverse, geometry.query<IPointCollection>().get()), S_OK);
        const std::vector<Coord> drawn = shapeOf(geometry.get()).points;
        int seenCount = 0;
        for (int i = 0; i < 100; ++i) {
            // Steps along the straight line through space, because that is what a camera draws as
            // a straight line. Between its ends it runs up to about a quarter of a metre below the
            // ellipsoid, so each place is passed on with its own height.
            const Geocentric start = toGeocentric(ahead), way = minus(toGeocentric(behind), start);
            const Geodetic place = toGeodetic(plus(start, scaled(way, i / 100.0)));
            WKSPointZ pixel{place.longitude, place.latitude, place.height};
            const HRESULT result = camera.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &pixel);
            // Places behind the camera or outside the image have no counterpart to compare with.
            if (result != S_OK || !Box2{0, -800, 1000, 0}.contains({pixel.x, pixel.y})) continue;
            ++seenCount;
            // Distance from the pixel to the closest piece of the drawn line. The part tells how
            // far along a piece the pixel falls, and clamping keeps it between the ends: for a
            // piece from (0, 0) to (10, 0) and the pixel (13, 4) it is 1.3, becomes 1, and the
            // distance is 5.
            double nearest = INFINITY;
            for (size_t k = 1; k < drawn.size(); ++k) {
                const Coord a = drawn[k - 1], b = drawn[k];
                const double x = b.x - a.x, y = b.y - a.y,
                             part = ((pixel.x - a.x) * x + (pixel.y - a.y) * y) / (x * x + y * y),
                             inside = std::clamp(part, 0.0, 1.0);
                nearest = std::min(nearest, std::hypot(a.x + inside * x - pixel.x, a.y + inside * y - pixel.y));
            }
            EXPECT_LT(nearest, 0.1) << i;
        }
        EXPECT_GT(seenCount, 10);
    }
}

TEST(CameraXform2, MeasuresInTheImage) {
    const Ref<ICameraXform2> camera = cameraOf({{8, 50, 500}, -3, 2, 30, 10, -35}, 40);
    // The foot lies on the ground at 40 m. The same place at 65 m gives the pixel of a top that is
    // 25 m higher.
    const WKSPointZ foot = moved(camera, TransformForward, {450, -500, 0});
    const WKSPointZ top = moved(camera, TransformReverse, {foot.x, foot.y, 65});
    WKSPoint from{450, -500}, to{top.x + 2, top.y};  // a little beside the vertical above the foot
    double height = 0, none = 0;
    // The second pixel is both input and output: it is moved onto the vertical above the foot
    // before the height counts. That takes out the 2 pixels added above.
    ASSERT_EQ(camera->MeasureHeight(&from, &to, &height, &none), S_OK);
    EXPECT_NEAR(height, 25, 0.05);
    EXPECT_NEAR(to.x, top.x, 0.1) << "put right above the foot";
    WKSPointZ known = foot;
    to = {top.x, top.y};
    // Here the foot is a known place with its height instead of a pixel, and the top is exact, so
    // the tolerance is much tighter.
    ASSERT_EQ(camera->MeasureHeightFromGround(&known, &to, &height), S_OK);
    EXPECT_NEAR(height, 25, 1e-4);

    const Ref<ICameraXform2> level = cameraOf({{8, 0, 1000}, 0, 0, 0, 0, 0});
    WKSPoint sky{100, -10}, ground{300, -790}, other{300, -700};
    EXPECT_EQ(level->FindHorizon(&ground, &other), E_FAIL) << "both see ground";
    // One pixel must see sky and the other ground. The first is then moved onto the horizon in the
    // column of the second, so its x goes from 100 to 300.
    ASSERT_EQ(level->FindHorizon(&sky, &ground), S_OK);
    EXPECT_NEAR(sky.x, ground.x, 1e-5);
    // The cosine of the dip is the earth's radius divided by the radius plus the 1000 m of height,
    // which gives about 1.02 degrees. In the middle column the horizon lies about 15.4 pixels
    // below the centre. At column 300, x is about -0.23, and the root lowers it to 15.8 pixels, so
    // y is about -415.8.
    const double dip = std::acos(6335439 / 6336439.0), x = (sky.x - 500) / 500 * std::tan(30 * degree);
    EXPECT_NEAR(sky.y, -400 - 500 / std::tan(30 * degree) * std::tan(dip) * std::sqrt(1 + x * x), 0.05);
}

TEST(CameraXform2, KnowsHowItLies) {
    const auto camera = create<ICameraXform2>(classes::CameraXform2);
    double angles[3], four[4];
    ASSERT_EQ(camera->SetCameraLook(0, 0, 0), S_OK);
    ASSERT_EQ(camera->SetPlatformAttitude(10, 20, 30), S_OK);
    ASSERT_EQ(camera->GetCameraAttitude(angles), S_OK);
    EXPECT_NEAR(angles[0], 10, 1e-9);
    EXPECT_NEAR(angles[1], 20, 1e-9);
    // The third angle comes back with the opposite sign to the yaw that was set.
    EXPECT_NEAR(angles[2], -30, 1e-9);
    // Zooming changes the angles of view and must leave the attitude alone.
    ASSERT_EQ(camera->SetFieldOfView(10, 10), S_OK);
    ASSERT_EQ(camera->SetFieldOfView(20, 20), S_OK);
    ASSERT_EQ(camera->GetCameraAttitude(angles), S_OK);
    EXPECT_NEAR(angles[0], 10, 1e-9) << "nothing has turned";
    ASSERT_EQ(camera->Reset(), S_OK);
    ASSERT_EQ(camera->SetPlatformAttitude(0, 0, 0), S_OK);
    ASSERT_EQ(camera->GetNorthEastVectors(1, 5, four), S_OK);
    EXPECT_NEAR(four[0], 5, 1e-9);
    EXPECT_NEAR(four[1], 0, 1e-9);
    EXPECT_NEAR(four[3], 5, 1e-9);
    ASSERT_EQ(camera->Reset(), S_OK);
    ASSERT_EQ(camera->SetPlatformAttitude(0, -90, 90), S_OK);  // straight down, with east at the top of the image
    // The second argument is the length of the vectors. With east at the top, north points left:
    // read as pairs of up and right, north is (0, -5) and east is (5, 0).
    ASSERT_EQ(camera->GetNorthEastVectors(0, 5, four), S_OK);
    EXPECT_NEAR(four[0], 0, 1e-9);
    EXPECT_NEAR(four[1], -5, 1e-9);
    EXPECT_NEAR(four[2], 5, 1e-9);
    EXPECT_NEAR(four[3], 0, 1e-9);

    // Each call has one value that can't be used: no columns, a height that isn't a number, an
    // angle of view whose tangent has no end, a turn of more than 360 degrees, a latitude beyond
    // the pole, an extent without width.
    for (const auto& refused : {camera->SetImageSize(0, 480), camera->SetImageSize(640, NAN),
                                camera->SetFieldOfView(180, 10), camera->SetCameraLook(0, 361, 0),
                                camera->SetPlatformPosition(0, 91, 100), camera->SetImageExtent(1, 1, 0, 1)})
        EXPECT_EQ(refused, E_OUT_OF_RANGE);
    double columns = 0, y = 0;
    EXPECT_EQ(camera->get_Columns(&columns), S_OK);
    EXPECT_EQ(camera->get_PrincipalPointY(&y), S_OK);
    // The size was never set successfully, so these are the values of a new camera. The refused
    // calls have left no trace, not even of the 640 columns that came with a bad height.
    EXPECT_EQ(columns, 2);
    EXPECT_EQ(y, -1);
}

// An aircraft flies straight on, 60 m between pictures. Its GPS errors are some metres.
TEST(CameraXform2, SmoothsItsTrack) {
    const auto camera = create<ICameraXform2>(classes::CameraXform2);
    std::mt19937 random(4);
    std::normal_distribution<double> error(0, 5);
    const double platform[3]{}, look[]{0, -90, 0}, fields[]{40, 30};
    const float step = 0.04f;
    double squares = 0, raw = 0;
    for (int i = 0; i < 400; ++i) {
        // One degree of latitude is about 110574 m here, so metre is the length of a metre in
        // degrees. Only the latitude carries errors.
        const double north = 60 * i, off = error(random), metre = 1 / 110574.3;
        const double position[]{7, (north + off) * metre, 1000};
        ASSERT_EQ(camera->UpdateCameraState(position, platform, look, fields, VARIANT_FALSE, &step), S_OK);
        double latitude = 0;
        ASSERT_EQ(camera->get_PlatformLatitude(&latitude), S_OK);
        // The first 100 pictures give the smoothing time to settle and aren't judged.
        if (i >= 100) {
            squares += std::pow(latitude / metre - north, 2);
            raw += off * off;
        }
    }
    // The sum of squares has to be halved at least, so the typical error falls below about 0.71 of
    // the raw one.
    EXPECT_LT(squares, raw / 2);
    double latitude = 0;
    // The track has reached a latitude of about 0.22. A position set directly at 3 must be taken
    // as it is and not be drawn towards the old track.
    ASSERT_EQ(camera->SetPlatformPosition(7, 3, 1000), S_OK);
    ASSERT_EQ(camera->get_PlatformLatitude(&latitude), S_OK);
    EXPECT_NEAR(latitude, 3, 1e-9) << "a jump is believed";
    const double impossible[]{0, 190, 0};
    // The look array serves as a position here, which is possible because a latitude of -90 is
    // valid. What can't be accepted is the angle of view of 190.
    EXPECT_EQ(camera->UpdateCameraState(look, platform, look, impossible, VARIANT_FALSE, nullptr), E_INVALIDARG);
}

TEST(CameraXform2, HandsOutARationalModel) {
    for (const View& view : {View{{11, 47, 3000}, 8, -12, 75, 0, -90}, View{{-70, -45, 300}, 0, 0, 30, 0, -90}}) {
        const Ref<ICameraXform2> camera = cameraOf(view, 55.5);
        // Two leading values, then five offsets, five scales and four groups of twenty
        // coefficients. Entry 2 is the line offset, 6 the height offset and 8 the sample scale.
        // Entry 32 begins the first denominator, whose constant term is 1.
        std::array<double, 92> record;
        ASSERT_EQ(camera->ComputeRPC(record.data()), S_OK);
        EXPECT_EQ(record[2], 400);
        EXPECT_EQ(record[8], 500);
        EXPECT_EQ(record[6], 55.5);
        EXPECT_EQ(record[32], 1);
        EXPECT_EQ(record[91], 0);
        RpcModel model;
        // The model holds just the values after the two leading ones.
        std::copy(record.begin() + 2, record.end(), model.values.begin());
        double most = 0;
        for (double x = 0; x <= 1000; x += 100)
            for (double y = 0; y >= -800; y -= 100)
                for (const double higher : {0, 20}) {
                    WKSPointZ ground = moved(camera, TransformForward, {x, y, 0});
                    ground.z += higher;
                    // The exact pixel must be computed first, because the model then overwrites
                    // the ground place with its own pixel.
                    const WKSPointZ image = moved(camera, TransformReverse, ground);
                    model.toImage({&ground, 1});
                    most = std::max(most, std::hypot(ground.x - image.x, ground.y - image.y));
                }
        EXPECT_LT(most, 2);
    }
    std::array<double, 92> record;
    EXPECT_EQ(cameraOf({{10, 45, 2000}, 0, 60, 0, 0, 0})->ComputeRPC(record.data()), E_FAIL);
}

TEST(CameraXform2, IsStoredInDocumentsOfAllTimes) {
    const Ref<ICameraXform2> camera = cameraOf(views[1], 120);
    // A principal point away from the middle would show if storing replaced it by half the image
    // size.
    ASSERT_EQ(camera->SetCameraGeometry(1920, 1080, 950, -530), S_OK);
    checkPersisted(camera);
    const Ref<ICameraXform2> part = cameraOf(views[0]);
    ASSERT_EQ(part->SetImageExtent(100, 740, -580, -100), S_OK);
    checkPersisted(part);
    const auto place = [&](const Ref<ICameraXform2>& xform, double x) {
        const WKSPointZ ground = moved(xform, TransformForward, {x, -100, 0});
        return Coord{ground.x, ground.y};
    };
    for (const vexaQuorinVersion version : {10, 250, 340, 400}) {
        SCOPED_TRACE(version);
        const Ref<IBlobStream> memory = newMemoryStream();
        ASSERT_EQ(memory.query<IDocumentVersion>()->put_DocumentVersion(version), S_OK);
        const HRESULT saved = camera.query<IPersistStream>()->Save(memory.get(), 0);
        const auto loaded = create<ICameraXform2>(classes::CameraXform2);
        // The newest of these versions is refused when saving, and loading from the stream that
        // was left then fails as well.
        if (version == 400) {
            EXPECT_EQ(saved, E_FAIL);
            EXPECT_EQ(loaded.query<IPersistStream>()->Load(memory.get()), E_FAIL);
            continue;
        }
        ASSERT_EQ(saved, S_OK);
        // Saving leaves the stream at its end, so it has to be wound back before loading.
        ASSERT_EQ(memory->Seek(0, IStream::FromStart, nullptr), S_OK);
        ASSERT_EQ(loaded.query<IPersistStream>()->Load(memory.get()), S_OK);
        for (const double x : {0, 1500}) {
            // The tolerance is about 2 cm on the ground. Column 1500 is tried as well, so that a
            // wrong scale or image width would show.
            EXPECT_NEAR(place(loaded, x).x, place(camera, x).x, 2e-7);
            EXPECT_NEAR(place(loaded, x).y, place(camera, x).y, 2e-7);
        }
        VARIANT_BOOL equal = VARIANT_FALSE;
        EXPECT_EQ(camera.query<IClone>()->IsEqual(loaded.query<IClone>().get(), &equal), S_OK);
        // Moving the loaded camera shows that the comparison does look at the position.
        ASSERT_EQ(loaded->SetPlatformPositionEcef(1, 2, 3), S_OK);
        EXPECT_EQ(camera.query<IClone>()->IsEqual(loaded.query<IClone>().get(), &equal), S_FALSE);
    }
    VideoState state;
    VideoBlock block = blockOf(state);
    CameraMatrices matrices = matricesOf(state.camera);
    // no width
    block.image[1] = block.image[0];
    // Damaged contents, an image without width or an infinite matrix, have to end in an exception
    // instead of becoming the state of a camera.
    matrices.image[0] = INFINITY;
    EXPECT_THROW(copyFrom(state, block), Failure);
    EXPECT_THROW(cameraOf(matrices, {}), Failure);
    // Assigning a camera to itself changes nothing and says so with S_FALSE. An object of another
    // class is refused.
    EXPECT_EQ(camera.query<IClone>()->Assign(camera.query<IClone>().get()), S_FALSE);
    EXPECT_EQ(camera.query<IClone>()->Assign(create<IClone>(classes::CameraXform).get()), E_OUT_OF_RANGE);
}

// Readers always see one whole state, never a mix of two.
TEST(CameraXform2, IsAskedWhileItFlies) {
    // The camera looks straight down, so the middle pixel shows the place below the platform. Each
    // position written below has a longitude of twice its latitude, such as (20, 10), and so has
    // this first one. A reader that got the longitude of one state with the latitude of another
    // would break the rule.
    const Ref<ICameraXform2> camera = cameraOf({{0, 0, 1000}, 0, 0, 0, 0, -90});
    const auto one = cameraOf(views[0]).query<IClone>(), other = cameraOf(views[1]).query<IClone>();
    std::atomic<bool> end = false;
    std::vector<std::thread> crew;
    for (int reader = 0; reader < 3; ++reader)
        crew.emplace_back([&] {
            while (!end) {
                WKSPoint middle{500, -400};
                EXPECT_EQ(camera->Transform(TransformForward, 1, &middle), S_OK);
                EXPECT_NEAR(middle.x, 2 * middle.y, 1e-9);
            }
        });
    // Two threads assign the same two cameras to each other in opposite directions. If each held
    // its own camera while waiting for the other, they would block forever. The flag is captured
    // by value because the loop variable changes while the threads run.
    for (const bool there : {true, false})
        crew.emplace_back([&, there] {
            while (!end) EXPECT_EQ((there ? one : other)->Assign((there ? other : one).get()), S_OK);
        });
    for (int i = 0; i < 3000; ++i) {
        const double position[]{2.0 * (i % 50), 1.0 * (i % 50), 1000}, level[3]{}, look[]{0, -90, 0}, fields[]{60, 50};
        // EXPECT and not ASSERT: leaving the function here would destroy threads that haven't been
        // joined, which ends the program.
        EXPECT_EQ(camera->UpdateCameraState(position, level, look, fields, VARIANT_FALSE, nullptr), S_OK);
    }
    // The threads run until they see this flag and use variables of this function, so they must be
    // joined before it returns.
    end = true;
    for (std::thread& thread : crew) thread.join();
}

}  // namespace
}  // namespace vexa
