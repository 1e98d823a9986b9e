/*
 * Checks how a frame camera turns pixels into ground places and back, against values worked out by
 * hand, pixels from OpenCV, or the camera's own inverse. Each test begins with the plain camera
 * from vertical(), changes some of its properties and then transforms points. TransformForward
 * leads from the image to the ground, TransformReverse from the ground to the image. The
 * transforms write their results over the points they are given, so a test that needs its input
 * later copies it first. Properties set on a camera stay in force for the rest of a test, so the
 * order of the steps matters.
 */
#include <vexa/camera.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "xform/control_points.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vexa {
namespace {

// Looks straight down from 1000 m. Pixels are 0.1 mm, the focal length is 100 mm.
Ref<IFrameXform5> vertical() {
    // Film x is 0 + 0.1 * column and film y is 0 + 0.1 * row. Pixel 100 thus lies 10 mm off the
    // axis, and 10 / 100 * 1000 m puts it 100 m away on ground at height 0. One pixel is one metre
    // there, which the expected numbers in many tests rely on.
    const auto camera = create<IFrameXform5>(classes::FrameXform);
    // EXPECT is used here since ASSERT returns without a value and wouldn't compile in a function
    // that returns the camera. A failed step is reported, but the test goes on with the half-made
    // camera.
    EXPECT_EQ(
        camera->DefineInteriorOrientation(TransformForward, Variant(std::vector<double>{0, 0.1, 0, 0, 0, 0.1}).get()),
        S_OK);
    EXPECT_EQ(camera->put_FocalLength(100), S_OK);
    EXPECT_EQ(camera->PutOrientationAngles(0, 0, 0, VARIANT_TRUE), S_OK);
    EXPECT_EQ(camera->putref_SensorPosition(newPoint({0, 0}, 1000).get()), S_OK);
    EXPECT_EQ(camera->putref_SpatialReference(newReference(SpatialReference::fromCode(32633)).get()), S_OK);
    return camera;
}
// The point is taken by value, so the caller's point stays as it was while Transform writes over
// the copy. This also asserts S_OK, so a point without a result has to show as not-a-number and
// not as an error code.
WKSPoint moved(const Ref<IFrameXform5>& camera, vexaTransformDirection direction, WKSPoint point) {
    EXPECT_EQ(camera->Transform(direction, 1, &point), S_OK);
    return point;
}

TEST(FrameXform, SeesTheGroundBelowIt) {
    const Ref<IFrameXform5> camera = vertical();
    const WKSPoint ground = moved(camera, TransformForward, {100, 0});
    EXPECT_NEAR(ground.x, 100, 1e-9);
    EXPECT_NEAR(moved(camera, TransformReverse, ground).x, 100, 1e-9);
    ASSERT_EQ(camera->put_AverageZ(500), S_OK);  // the ground is half as far away
    EXPECT_NEAR(moved(camera, TransformForward, {100, 0}).x, 50, 1e-9);
    // At height 900 the ground is 100 m below the camera, a tenth of the full distance, so 100
    // pixels become 10 m. The point's own height counts here, not the average of 500 set above.
    WKSPointZ high{100, -100, 900};
    ASSERT_EQ(camera.query<IGeodataXform2>()->Transform3D(TransformForward, 1, &high), S_OK);
    EXPECT_NEAR(high.x, 10, 1e-9);
    EXPECT_NEAR(high.y, -10, 1e-9);
    // The ground now lies above a camera that looks down, so no ray meets it. The call still
    // succeeds and the coordinates become not-a-number.
    ASSERT_EQ(camera->put_AverageZ(2000), S_OK);
    EXPECT_TRUE(std::isnan(moved(camera, TransformForward, {100, 0}).x));
    WKSPoint any{1, 1};
    // A camera that was never set up fails as a whole, unlike one whose single rays miss the
    // ground.
    EXPECT_EQ(create<IGeodataXform>(classes::FrameXform)->Transform(TransformForward, 1, &any), E_FAIL);
}

TEST(FrameXform, SeesAsMuchOnAMapInFeet) {
    constexpr double feet = 3937.0 / 1200;
    // Builds the same scene with all lengths multiplied by the unit's factor. The reference is
    // replaced after the position and the heights are set, and their numbers have to be read in
    // the new unit. Curvature is switched on because it brings in the Earth's radius: a radius
    // left in metres on a map in feet would bend the ground by the wrong amount.
    const auto seen = [](const std::string& unit, double by) {
        const Ref<IFrameXform5> camera = vertical();
        check(camera->putref_SensorPosition(newPoint({500000 * by, 5e6 * by}, 6000 * by).get()));
        check(camera->put_AverageZ(500 * by));
        check(camera->put_CurvatureAndRefraction(VARIANT_TRUE));
        const auto map = SpatialReference::fromText("+proj=utm +zone=33 +type=crs +units=" + unit);
        check(camera->putref_SpatialReference(newReference(map).get()));
        // The ground is 5500 m below the camera, so film place (60, 40) lands about 3300 m and
        // 2200 m away, far enough for curvature to show within the tolerance of a millimetre or
        // so.
        return moved(camera, TransformForward, {600, 400});
    };
    const WKSPoint metres = seen("m", 1), same = seen("us-ft", feet);
    EXPECT_NEAR(same.x, metres.x * feet, 1e-3);
    EXPECT_NEAR(same.y, metres.y * feet, 1e-3);
}

// Oblique views with lens distortion. The expected pixels come from OpenCV's projectPoints.
TEST(FrameXform, AgreesWithOpenCv) {
    // Angles are in degrees, the focal length and the principal point in millimetres. Each entry
    // in pixels belongs to the ground point at the same index. Rows count downwards as negative y.
    struct View {
        double omega, phi, kappa, focalLength;
        WKSPoint principalPoint;
        double k1, k2, k3, p1, p2;  // in OpenCV's units
        std::vector<WKSPointZ> ground;
        std::vector<WKSPoint> pixels;
    };
    const View views[] = {
        {4,
         -7,
         110,
         35,
         {0.06, -0.03},
         -0.12,
         0.05,
         -0.01,
         0.0007,
         -0.0004,
         {{499881, 5400383, 410}, {499975, 5399953, 414}, {499950, 5400510, 372}},
         {{4979.542271, -1300.371612}, {2673.962177, -977.964660}, {5352.795438, -1843.056798}}},
        {-35,
         12,
         -60,
         24,
         {-0.09, 0.04},
         0.08,
         -0.03,
         0.004,
         -0.0005,
         0.0009,
         {{499711, 5397273, 486}, {500465, 5398911, 407}, {499536, 5397679, 532}},
         {{5631.855730, -3091.977498}, {4800.357147, -413.651656}, {5177.051552, -3283.786933}}},
    };
    for (const View& view : views) {
        const Ref<IFrameXform5> camera = vertical();
        // These are doubles so that (1 - columns) / 2 keeps its half: -2999.5 * 0.006 = -17.997 mm
        // for the centre of the first column. Film zero then falls on column 2999.5 and y -1999.5,
        // the middle of the image.
        constexpr double pixel = 0.006, columns = 6000, rows = 4000;
        const double f = view.focalLength;
        ASSERT_EQ(camera->DefineInteriorOrientation(TransformForward,
                                                    Variant(std::vector<double>{(1 - columns) / 2 * pixel, pixel, 0,
                                                                                (rows - 1) / 2 * pixel, 0, pixel})
                                                        .get()),
                  S_OK);
        ASSERT_EQ(camera->put_ImageWidth(6000), S_OK);
        ASSERT_EQ(camera->put_ImageHeight(4000), S_OK);
        ASSERT_EQ(camera->put_FocalLength(f), S_OK);
        ASSERT_EQ(camera->putref_PrincipalPoint(newPoint({view.principalPoint.x, view.principalPoint.y}).get()), S_OK);
        ASSERT_EQ(camera->PutOrientationAngles(view.omega, view.phi, view.kappa, VARIANT_TRUE), S_OK);
        ASSERT_EQ(camera->putref_SensorPosition(newPoint({500000, 5400000}, 1500).get()), S_OK);
        ASSERT_EQ(camera->put_Konrady(VARIANT_TRUE), S_OK);
        // OpenCV's polynomial turns undistorted positions into distorted ones, and the
        // coefficients below are handed over in that sense.
        ASSERT_EQ(camera->put_DistortionDirection(1), S_OK);
        // OpenCV measures radii in focal lengths, the camera in millimetres. A term with the
        // radius to the power 2n is therefore divided by f to the power 2n: -0.12 / 35² is about
        // -9.8e-5. The tangential terms are quadratic in position and scale back by f once, which
        // leaves one division. They also swap places, as the last two values here belong to x and
        // y in the other order.
        const std::vector<double> lens{
            0,           view.k1 / (f * f), view.k2 / std::pow(f, 4), view.k3 / std::pow(f, 6),
            view.p2 / f, -view.p1 / f};  // OpenCV's y grows downwards
        ASSERT_EQ(camera->put_KonradyParameters(Variant(lens).get()), S_OK);
        for (size_t i = 0; i < view.ground.size(); ++i) {
            WKSPointZ point = view.ground[i];
            ASSERT_EQ(camera.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &point), S_OK);
            EXPECT_NEAR(point.x, view.pixels[i].x, 1e-4);
            EXPECT_NEAR(point.y, view.pixels[i].y, 1e-4);
            // The reverse transform left the height in z, and the way forward needs it to find the
            // ground point again. The pixel isn't rounded in between.
            ASSERT_EQ(camera.query<IGeodataXform2>()->Transform3D(TransformForward, 1, &point), S_OK);
            EXPECT_NEAR(point.x, view.ground[i].x, 1e-3);
            EXPECT_NEAR(point.y, view.ground[i].y, 1e-3);
        }
    }
}

// Far outside of the image the polynomial of a lens folds back, and places there would show in the image, too. The
// image's size isn't known. Film may be counted from its middle or from the image's corner.
TEST(FrameXform, ShowsNoPlaceThatItsImageDoesNotReach) {
    // The first corner counts film from the middle of a 36 by 24 mm image, the second from its
    // corner. The principal point is moved along with it, so both describe the same camera.
    for (const Coord corner : {Coord{-18, 12}, {0, 0}}) {
        const Ref<IFrameXform5> camera = vertical();
        check(camera->DefineInteriorOrientation(
            TransformForward, Variant(std::vector<double>{corner.x, 0.006, 0, corner.y, 0, 0.006}).get()));
        check(camera->putref_PrincipalPoint(newPoint({corner.x + 18, corner.y - 12}).get()));
        check(camera->put_FocalLength(35));
        check(camera->put_Konrady(VARIANT_TRUE));
        check(camera->put_DistortionDirection(1));
        check(camera->put_KonradyParameters(Variant(std::vector<double>{0, -1e-4, 0, 0, 0, 0}).get()));
        // 400 m away is 14 mm on ideal film. The lens pulls that to 14 * (1 - 1e-4 * 14²) = 13.7
        // mm, and (18 + 13.7) / 0.006 is about column 5290, inside the image.
        EXPECT_LT(moved(camera, TransformReverse, {400, 0}).x, 6000);
        // 2800 m away is 98 mm on ideal film, beyond the radius of 57.7 mm where r * (1 - 1e-4 *
        // r²) turns back. The bare polynomial would give 3.9 mm and show the place near column
        // 3650.
        EXPECT_GT(moved(camera, TransformReverse, {2800, 0}).x, 6000);
        // The lens reaches the last column also if the principal point isn't amid the image.
        for (const double middle : {17.8, 12.0}) {
            check(camera->putref_PrincipalPoint(newPoint({corner.x + middle, corner.y - 12}).get()));
            // The width has to be cleared again, since an earlier round of the loop set it. The
            // edge is then computed without it and compared with the result for the known size.
            check(camera->put_ImageWidth(0));
            const double edge = moved(camera, TransformForward, {5999, -2000}).x;
            check(camera->put_ImageWidth(6000));
            check(camera->put_ImageHeight(4000));
            EXPECT_NEAR(edge, moved(camera, TransformForward, {5999, -2000}).x, 1e-3);
        }
    }
}

// A camera tilted by 75 degrees sees the horizon. The footprint ends where rays fall by 6 degrees, 1000 m / tan 6 away.
TEST(FrameXform, CoversNoMoreThanItsRaysShow) {
    const Ref<IFrameXform5> camera = vertical();
    ASSERT_EQ(camera->PutOrientationAngles(75, 0, 0, VARIANT_TRUE), S_OK);
    const Ref<IEnvelope> extent = newEnvelope({-500, -500, 500, 500});
    Ref<IGeometry> footprint;
    // The footprint is taken before TransformExtent, which replaces the extent's pixels by ground
    // coordinates.
    ASSERT_EQ(camera.query<IGeodataXform2>()->ComputeFootprint(TransformForward, extent.query<IGeometry>().get(), 100,
                                                               footprint.out()),
              S_OK);
    ASSERT_EQ(camera->TransformExtent(TransformForward, extent.get()), S_OK);
    for (const Box2& box : {boxOf(extent.get()), extentOf(shapeOf(footprint.get()))}) {
        // The lowest rays leave 50 mm off the axis, atan(50 / 100) = 26.57 degrees. They fall at
        // 75 - 26.57 = 48.43 degrees from straight down, and 1000 * tan 48.43 = 1127.7 m.
        EXPECT_NEAR(box.yMin, 1127.7, 0.1);
        EXPECT_NEAR(box.yMax, 9514.4, 0.1);
        // On the edge column the limit of 6 degrees is reached about 14.6 mm above the middle of
        // the film, where the ray lies 4242 m to the side. The highest rays of the extent point
        // above the horizon and add nothing.
        EXPECT_NEAR(box.xMax, 4242.4, 20);
        EXPECT_NEAR(box.xMin, -box.xMax, 1);
    }
    // Held level, a camera shows ground only far away: the few rays that fall would make a footprint as wide as a country.
    for (const double tilt : {90, 120}) {
        ASSERT_EQ(camera->PutOrientationAngles(tilt, 0, 0, VARIANT_TRUE), S_OK);
        // At a tilt of 90 the steepest ray leaves 9 mm below the axis and falls by atan(9 / 100) =
        // 5.1 degrees, less than the 6 that count. At 120 all rays rise.
        EXPECT_EQ(
            camera.query<IGeodataXform2>()->ComputeFootprint(
                TransformForward, newEnvelope({-500, -90, 500, 90}).query<IGeometry>().get(), 100, footprint.out()),
            E_FAIL);
    }
}

// Callers may change points and transforms after they were set, as a block adjustment does.
TEST(FrameXform, FollowsItsPointsAndTransforms) {
    const Ref<IFrameXform5> camera = vertical();
    EXPECT_NEAR(moved(camera, TransformForward, {100, 0}).x, 100, 1e-9);
    // The camera hands out the point it works with, so moving that point moves the camera. A
    // result cached from the transform above must not survive this change.
    Ref<IPoint> position;
    ASSERT_EQ(camera->get_SensorPosition(position.out()), S_OK);
    ASSERT_EQ(position->PutCoords(7, 0), S_OK);
    EXPECT_NEAR(moved(camera, TransformForward, {100, 0}).x, 107, 1e-9);
    Ref<IGeodataXform> interior;
    ASSERT_EQ(camera->get_InteriorOrientation(interior.out()), S_OK);
    // One row for film x and one for film y, each as constant, column, row. Pixels twice as large
    // put column 100 at 20 mm, or 200 m, and the moved camera adds its 7 m.
    const Variant twice = tableOf({std::vector<double>{0, 0.2, 0}, std::vector<double>{0, 0, 0.2}});
    ASSERT_EQ(interior.query<IPolynomialXform>()->DefineFromCoefficients(&twice.get(), nullptr, 1), S_OK);
    EXPECT_NEAR(moved(camera, TransformForward, {100, 0}).x, 207, 1e-9);
}

TEST(FrameXform, IsPlacedByControlPoints) {
    const Ref<IFrameXform5> camera = vertical();
    std::vector<WKSPointZ> image, map;
    // A grid of four by three pixels with heights from 0 to 60 m, so that the ground points don't
    // lie in one plane. The transform below keeps these heights and replaces x and y.
    for (int i = 0; i < 12; ++i) image.push_back({100.0 * (i % 4) - 150, 90.0 * (i / 4) - 80, 10.0 * (i * 5 % 7)});
    map = image;
    ASSERT_EQ(camera.query<IGeodataXform2>()->Transform3D(TransformForward, 12, map.data()), S_OK);
    const auto listed = [](const std::vector<WKSPointZ>& points) {
        const auto list = create<IPointCollectionZ>(classes::Multipoint);
        EXPECT_EQ(list->SetPoints(static_cast<int32_t>(points.size()), points.data()), S_OK);
        return list.query<IPointCollection>();
    };
    // Resection starts from the camera's present state, here well off the place that the map
    // points were computed from. It has to bring the height from 950 back to 1000.
    ASSERT_EQ(camera->putref_SensorPosition(newPoint({60, -80}, 950).get()), S_OK);
    ASSERT_EQ(camera.query<ISensorXform2>()->Resect(listed(image).get(), listed(map).get()), S_OK);
    Ref<IPoint> found;
    ASSERT_EQ(camera->get_SensorPosition(found.out()), S_OK);
    double z = 0;
    ASSERT_EQ(found->get_Z(&z), S_OK);
    EXPECT_NEAR(z, 1000, 1e-3);
    // Two points give four equations, too few for the six unknowns of position and angles.
    EXPECT_EQ(camera.query<ISensorXform2>()->Resect(listed({image[0], image[1]}).get(), listed({map[0], map[1]}).get()),
              E_INVALIDARG);
}

// One camera in metres and in degrees. It stands on the central meridian of its zone, where grid north is true north.
TEST(FrameXform, ReckonsInMetresWhereItsPlaceIsInDegrees) {
    // 32633 is UTM zone 33 north on WGS 84, with its central meridian at 15 degrees east. 4326 is
    // WGS 84 in degrees, used here with the longitude as x.
    const SpatialReference zone = SpatialReference::fromCode(32633), degrees = SpatialReference::fromCode(4326);
    const Projection way(degrees, zone);
    const Ref<IFrameXform5> camera = vertical(), same = vertical();
    ASSERT_EQ(camera->putref_SensorPosition(newPoint(way.apply(Coord{15, 50}), 1000).get()), S_OK);
    ASSERT_EQ(same->putref_SensorPosition(newPoint({15, 50}, 1000).get()), S_OK);
    ASSERT_EQ(same->putref_SpatialReference(newReference(degrees).get()), S_OK);
    std::vector<WKSPointZ> image, map;
    for (int i = 0; i < 12; ++i) image.push_back({100.0 * (i % 4) - 150, 90.0 * (i / 4) - 80, 10.0 * (i * 5 % 7)});
    map = image;
    ASSERT_EQ(same.query<IGeodataXform2>()->Transform3D(TransformForward, 12, map.data()), S_OK);
    std::vector<WKSPointZ> back = map;
    ASSERT_EQ(same.query<IGeodataXform2>()->Transform3D(TransformReverse, 12, back.data()), S_OK);
    for (size_t i = 0; i < image.size(); ++i) {
        WKSPointZ ground = image[i];
        ASSERT_EQ(camera.query<IGeodataXform2>()->Transform3D(TransformForward, 1, &ground), S_OK);
        const Coord at = way.apply(Coord{map[i].x, map[i].y});
        // On the central meridian, UTM shortens lengths by 0.4 m in a kilometre.
        EXPECT_NEAR(std::hypot(at.x - ground.x, at.y - ground.y), 0, 0.1);
        EXPECT_NEAR(std::hypot(back[i].x - image[i].x, back[i].y - image[i].y), 0, 1e-4);
    }

    // Resection finds the camera again from a start some hundred metres away.
    const auto listed = [](const std::vector<WKSPointZ>& points) {
        const auto list = create<IPointCollectionZ>(classes::Multipoint);
        EXPECT_EQ(list->SetPoints(static_cast<int32_t>(points.size()), points.data()), S_OK);
        return list.query<IPointCollection>();
    };
    // At 50 degrees north this is about 215 m to the east and 111 m to the north, and 50 m too
    // low.
    ASSERT_EQ(same->putref_SensorPosition(newPoint({15.003, 50.001}, 950).get()), S_OK);
    ASSERT_EQ(same.query<ISensorXform2>()->Resect(listed(image).get(), listed(map).get()), S_OK);
    // This turns the map points into pixels in place. They fit the image points if the resected
    // position and angles are right together.
    ASSERT_EQ(same.query<IGeodataXform2>()->Transform3D(TransformReverse, 12, map.data()), S_OK);
    for (size_t i = 0; i < image.size(); ++i)
        EXPECT_NEAR(std::hypot(map[i].x - image[i].x, map[i].y - image[i].y), 0, 1e-3);

    // From an orbit, the ground near the horizon lies hundreds of kilometres below the plane under the camera.
    ASSERT_EQ(same->putref_SensorPosition(newPoint({15, 30}, 400e3).get()), S_OK);
    ASSERT_EQ(same->PutOrientationAngles(69, 0, 0, VARIANT_TRUE), S_OK);
    const WKSPoint middle = moved(same, TransformReverse, moved(same, TransformForward, {0, 0}));
    EXPECT_NEAR(std::hypot(middle.x, middle.y), 0, 1e-3);
}

TEST(FrameXform, TakesDistancesFromItsDepths) {
    const Ref<IFrameXform5> camera = vertical();
    // A plain number serves as the same depth for every pixel, and the offset is added to it: 50 +
    // 2 = 52, which puts the ground at 1000 - 52 = 948.
    ASSERT_EQ(camera->put_DepthSource(Variant(50.0).get()), S_OK);
    ASSERT_EQ(camera->put_DepthOffset(2), S_OK);
    double depth = 0;
    ASSERT_EQ(camera->GetDepth(3, 3, &depth), S_OK);
    EXPECT_EQ(depth, 52);
    // Transform3D takes the depth although a height of 0 is given. ImageToMap below differs: it
    // keeps a given height and takes -9999 as none.
    WKSPointZ point{0, 0, 0};
    ASSERT_EQ(camera.query<IGeodataXform2>()->Transform3D(TransformForward, 1, &point), S_OK);
    EXPECT_NEAR(point.z, 948, 1e-9);
    WKSPointZ points[]{{100, 0, 900}, {0, 0, -9999}};  // a height that is known is used instead of the depth
    ASSERT_EQ(camera.query<ISensorXform2>()->ImageToMap(2, points), S_OK);
    EXPECT_NEAR(points[0].x, 10, 1e-9);
    EXPECT_EQ(points[0].z, 900);
    EXPECT_NEAR(points[1].z, 948, 1e-9);
    // An empty variant removes the source. The offset alone is no depth, so GetDepth fails.
    ASSERT_EQ(camera->put_DepthSource(Variant().get()), S_OK);
    EXPECT_EQ(camera->GetDepth(3, 3, &depth), E_FAIL);
}

TEST(FrameXform, FitsItsLensToATable) {
    const Ref<IFrameXform5> camera = vertical();
    std::vector<double> radii, table;
    for (int i = 1; i <= 8; ++i) {
        // The table's radii are in a unit a thousand times that of its displacements: 0.08 stands
        // for r = 80, where the displacement is 80 * (1e-5 * 80²) = 5.12. The fit has to find 1e-5
        // for the cubic term.
        const double r = 1000 * (i * 0.01);
        radii.push_back(i * 0.01);
        table.push_back(r * (1e-5 * r * r));
    }
    ASSERT_EQ(camera->PutDistortionTable(newDoubleArray(radii).get(), newDoubleArray(table).get()), S_OK);
    double six[6];
    ASSERT_EQ(camera->QueryKonradyParameters(six), S_OK);
    EXPECT_NEAR(six[1], 1e-5, 1e-9);
    EXPECT_EQ(six[0], 0);
    // Setting a table also switches the correction on, without a call to put_Konrady.
    VARIANT_BOOL applied = VARIANT_FALSE;
    ASSERT_EQ(camera->get_Konrady(&applied), S_OK);
    EXPECT_EQ(applied, VARIANT_TRUE);
    ASSERT_EQ(camera->put_KonradyParameters(Variant(std::vector<double>{1, 2}).get()), S_OK);
    // A shorter array replaces the leading values and leaves the others, so 2 remains from the
    // call before. A longer one is accepted, but a single number that isn't an array is refused.
    ASSERT_EQ(camera->put_KonradyParameters(Variant(std::vector<double>{3}).get()), S_OK);
    ASSERT_EQ(camera->QueryKonradyParameters(six), S_OK);
    EXPECT_EQ(six[0], 3);
    EXPECT_EQ(six[1], 2);
    EXPECT_EQ(camera->put_KonradyParameters(Variant(std::vector<double>(9)).get()), S_OK);
    EXPECT_EQ(camera->put_KonradyParameters(Variant(5.0).get()), E_INVALIDARG);
}

TEST(FrameXform, KeepsWhatItWasGiven) {
    const Ref<IFrameXform5> camera = vertical();
    ASSERT_EQ(camera->put_KonradyParameters(Variant(std::vector<double>{0, 1e-6, 0, 0, 1e-7, 2e-7}).get()), S_OK);
    ASSERT_EQ(camera->put_CameraID(Bstr("Cam 7")), S_OK);
    ASSERT_EQ(camera->put_RollingShutter(VARIANT_TRUE), S_OK);
    ASSERT_EQ(camera->put_APrioriAccuracyKappa(0.25), S_OK);
    ASSERT_EQ(camera->put_ImageTopAngle(90), S_OK);  // the derived angle is not-a-number, which JSON can't hold
    checkPersisted(camera, false);
    // The top row was taken 50 m away from the middle row. Documents for other programs say so, too.
    ASSERT_EQ(camera->put_ImageHeight(1000), S_OK);
    ASSERT_EQ(camera->put_RollingShutterCorrection(Variant(std::vector<double>{50, 0, 0, 0, 0, 0}).get()), S_OK);
    // Column 1000 lies 1000 m away and the shutter's shift adds 50 m. Each document version has to
    // carry that shift through writing and reading.
    for (const vexaQuorinVersion document : {11, 329, 330})
        EXPECT_NEAR(moved(fromXml(toXml(camera.get(), document)).query<IFrameXform5>(), TransformForward, {1000, 0}).x,
                    1050, 1e-9);
    WKSPoint film[]{{-200, -200}, {200, -200}, {200, 200}, {-200, 200}}, corrected[4];
    // A shift of 1 mm on the film is 10 m on the ground at this height, which turns 1050 into
    // 1060.
    for (size_t i = 0; i < 4; ++i) corrected[i] = {film[i].x + 1, film[i].y};
    ASSERT_EQ(camera->DefineFilmCorrection(film, corrected, 4), S_OK);
    EXPECT_NEAR(moved(fromXml(toXml(camera.get())).query<IFrameXform5>(), TransformForward, {1000, 0}).x, 1060, 1e-6);

    Ref<IClone> copy;
    ASSERT_EQ(camera.query<IClone>()->Clone(copy.out()), S_OK);
    VARIANT_BOOL same = VARIANT_FALSE;
    // Camera names are compared without regard to case. The later change of the focal length must
    // stay in the copy, or both cameras would still be the same.
    ASSERT_EQ(copy.query<IFrameXform2>()->put_CameraID(Bstr("CAM 7")), S_OK);
    EXPECT_EQ(camera->IsSameCamera(copy.query<IFrameXform>().get(), &same), S_OK);
    EXPECT_EQ(same, VARIANT_TRUE);
    ASSERT_EQ(copy.query<IFrameXform>()->put_FocalLength(101), S_OK);
    EXPECT_EQ(camera->IsSameCamera(copy.query<IFrameXform>().get(), &same), S_FALSE);

    double azimuth = 0, elevation = 0, omega = 0, phi = 0, kappa = 0;
    ASSERT_EQ(camera->PutViewAngles(0, 0, 30, VARIANT_TRUE), S_OK);  // level, to the north-north-east
    ASSERT_EQ(camera->QueryAxisDirection(&azimuth, &elevation), S_OK);
    EXPECT_NEAR(azimuth, 30, 1e-9);
    EXPECT_NEAR(elevation, 0, 1e-9);
    ASSERT_EQ(camera->QueryOrientationAngles(&omega, &phi, &kappa, nullptr), S_OK);
    // With omega at 90 the camera looks level to the north, and phi then turns it about the
    // vertical. It counts against the azimuth, so 30 degrees to the east is -30.
    EXPECT_NEAR(phi, -30, 1e-9);
}

}  // namespace
}  // namespace vexa
