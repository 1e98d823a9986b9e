/*
 * Tests four kinds of transform through their COM interfaces, against numbers worked out by hand,
 * a formula inside the test, or PROJ. Each test creates its object, sets it up from a
 * transformation, control points, coefficients or properties, and then moves points, cell sizes or
 * extents through it. Where both directions are tested, the reverse one has to lead back to the
 * known input. Storage is tested by handing the finished object to checkPersisted, or by loading
 * it from a record, XML or JSON and moving the same points again.
 */
#include <vexa/xforms.h>

#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "xform/control_points.h"

#include <gtest/gtest.h>
#include <proj.h>

namespace vexa {
namespace {

// Takes the point by value and passes it on as a span of one, so that the caller's point stays as
// it is and a test can compare the result in one expression.
Coord moved(IGeodataXform& xform, vexaTransformDirection direction, Coord p) {
    moveThrough(xform, direction, {&p, 1});
    return p;
}

TEST(GeometricXform, HandsOnToItsTransformation) {
    const auto xform = create<IGeometricXform>(classes::GeometricXform);
    WKSPoint p{1, 2};
    // Without a transformation there is nothing to hand the point to, which the call has to report
    // as E_PENDING. An object in this state must be storable too.
    EXPECT_EQ(xform->Transform(TransformForward, 1, &p), E_PENDING);
    checkPersisted(xform);
    const auto affine = create<IPlanarAffine>(classes::PlanarAffine);
    ASSERT_EQ(affine->Scale(2, 3), S_OK);
    ASSERT_EQ(xform->putref_Transformation(affine.get()), S_OK);
    EXPECT_EQ(moved(*xform, TransformForward, {1, 2}), (Coord{2, 6}));
    // The sizes go in and out through the same variables. The height of 1 grows by the affine
    // factor 3.
    double width = 1, height = 1;
    ASSERT_EQ(xform->TransformCellsize(TransformForward, &width, &height, nullptr), S_OK);
    EXPECT_EQ(height, 3);
    // The next call starts from the height 3 that the first one left. The expected 1.5 is 3 / 2,
    // so the ratio replaces the affine factor: both together would give 4.5.
    ASSERT_EQ(xform.query<IGeometricXform2>()->put_CellsizeRatio(2), S_OK);
    ASSERT_EQ(xform->TransformCellsize(TransformForward, &width, &height, nullptr), S_OK);
    EXPECT_EQ(height, 1.5);
    checkPersisted(xform);
    const auto projective = create<IPlanarProjective>(classes::PlanarProjective);
    ASSERT_EQ(xform->putref_Transformation(projective.get()), S_OK);
    checkPersisted(xform);
}

TEST(ProjectiveXform, MeetsAnExactMapping) {
    const auto there = [](Coord p) {
        // The denominator is 1 at (0, 0) and 1.26 at (1000, -800), so it stays positive among the
        // control points. At (250, -100) it is 1.045, which makes the expected x 502400 / 1.045,
        // about 480765.6.
        const double w = 1e-4 * p.x - 2e-4 * p.y + 1;
        return Coord{(10 * p.x + p.y + 5e5) / w, (p.x - 9 * p.y + 4e6) / w};
    };
    ControlPoints points;
    // The pair with NAN has to be left out of the fit. If it took part, the coefficients would
    // become NaN and the comparisons below would fail.
    for (const Coord p : {Coord{0, 0}, {1000, 0}, {1000, -800}, {0, -800}, {500, -300}, {NAN, 1}}) {
        points.from.push_back(p);
        points.to.push_back(there(p));
    }
    const auto xform = create<IProjectiveXform>(classes::ProjectiveXform);
    ASSERT_EQ(xform->DefineFromControlPoints(newPoints(points.from).get(), newPoints(points.to).get()), S_OK);
    const Coord map = there({250, -100});
    EXPECT_NEAR(moved(*xform, TransformForward, {250, -100}).x, map.x, 1e-4);
    EXPECT_NEAR(moved(*xform, TransformReverse, map).y, -100, 1e-6);
    // Starts above the limit, so that a call that leaves it untouched fails the test.
    double error = 1;
    EXPECT_EQ(xform->GetRMSError(TransformForward, &error), S_OK);
    EXPECT_LT(error, 1e-4);
    checkPersisted(xform);

    // The second object gets the reverse coefficients alone, so its forward direction has to come
    // from inverting them.
    Variant parameters;
    ASSERT_EQ(xform->GetCoefficients(TransformReverse, parameters.out()), S_OK);
    const auto again = create<IProjectiveXform>(classes::ProjectiveXform);
    ASSERT_EQ(again->DefineFromCoefficients(TransformReverse, &parameters.get()), S_OK);
    EXPECT_NEAR(moved(*again, TransformForward, {250, -100}).x, map.x, 1e-4);
    // Three pairs give 6 equations for the 8 unknowns of a projective transformation, so the
    // definition must be refused.
    points.from.resize(3);
    points.to.resize(3);
    EXPECT_EQ(xform->DefineFromControlPoints(newPoints(points.from).get(), newPoints(points.to).get()), E_INVALIDARG);
}

// The horizon of the transform passes between the image and the map's origin, on either side. The stored form must keep
// the side on which the image lies.
TEST(ProjectiveXform, IsStoredWithWhatLiesInFrontOfItsHorizonAsIsAWrappedOne) {
    for (const double tilt : {1e-4, -1e-4}) {
        const auto there = [&](Coord p) {
            // With a tilt of 1e-4, w is 0 at x = 490000 and -49 at x = 0, while it is 1 to 1.1 in
            // the image. With -1e-4 the horizon lies at x = 510000, and x = 0 has the same sign as
            // the image. Scaling the coefficients until the constant term is 1 would thus flip the
            // sign in the first case.
            const double x = p.x - 5e5, y = p.y - 4e6, w = 1 + tilt * x;
            return Coord{5e5 + x / w, 4e6 + y / w};
        };
        const std::vector<Coord> from{{5e5, 4e6}, {501000, 4e6}, {501000, 4000800}, {5e5, 4000800}};
        std::vector<Coord> to;
        for (const Coord p : from) to.push_back(there(p));
        const auto xform = create<IProjectiveXform>(classes::ProjectiveXform);
        ASSERT_EQ(xform->DefineFromControlPoints(newPoints(from).get(), newPoints(to).get()), S_OK);
        // For either tilt w is 1 - 2 = -1 at `beyond`, which puts it behind the horizon, where the
        // result has to be NaN instead of a mirrored point.
        const Coord middle{500400, 4000300}, map = there(middle), beyond{5e5 - 2 / tilt, 4e6};
        const auto wrapping = create<IGeometricXform>(classes::GeometricXform);
        const auto wrapped = create<IPlanarProjective>(classes::PlanarProjective);
        // The casts rely on Coord and WKSPoint having the same layout, x and y as two doubles.
        check(wrapped->DefineFromControlPoints(4, reinterpret_cast<const WKSPoint*>(from.data()),
                                               reinterpret_cast<const WKSPoint*>(to.data())));
        check(wrapping->putref_Transformation(wrapped.get()));
        for (const Ref<IUnknown>& stored :
             {fromRecord(recordOf(xform.get())), fromJson(toJson(xform.get())), fromRecord(recordOf(wrapping.get())),
              fromXml(toXml(wrapping.get())), fromJson(toJson(wrapping.get()))}) {
            const auto loaded = stored.query<IGeodataXform>();
            EXPECT_NEAR(moved(*loaded, TransformForward, middle).x, map.x, 1e-3);
            EXPECT_NEAR(moved(*loaded, TransformReverse, map).y, middle.y, 1e-3);
            EXPECT_TRUE(std::isnan(moved(*loaded, TransformForward, beyond).x));
        }
    }
}

// A camera that looks at the horizon, in row 300. The farthest control points are 5 times as far away as the lower edge.
TEST(ProjectiveXform, EndsTheGroundBeforeTheHorizon) {
    const auto there = [](Coord p) {
        // w is 1 at the lower edge, y = -1000, then 0.2 at y = -440 and 0 at the horizon, y =
        // -300. Above that it is negative.
        const double w = (p.y + 300) / -700;
        return Coord{(p.x - 500) / w, 100 / w};
    };
    const std::vector<Coord> from{{100, -1000}, {900, -1000}, {900, -440}, {100, -440}};
    std::vector<Coord> to;
    for (const Coord p : from) to.push_back(there(p));
    const auto xform = create<IProjectiveXform>(classes::ProjectiveXform);
    ASSERT_EQ(xform->DefineFromControlPoints(newPoints(from).get(), newPoints(to).get()), S_OK);
    // The extent reaches past the horizon, so it has to be cut. The expected yMax of 1000 means w
    // = 0.1 at y = -370, twice as far away as the farthest control points. There the half width of
    // 500 becomes 500 / 0.1 = 5000.
    const auto extent = newEnvelope({0, -1000, 1000, 0});
    ASSERT_EQ(xform->TransformExtent(TransformForward, extent.get()), S_OK);
    const Box2 box = boxOf(extent.get());
    EXPECT_NEAR(box.xMin, -5000, 1e-6);
    EXPECT_NEAR(box.xMax, 5000, 1e-6);
    EXPECT_NEAR(box.yMin, 100, 1e-6);
    EXPECT_NEAR(box.yMax, 1000, 1e-6);
}

TEST(LSRXform, AgreesWithProj) {
    struct Case {
        double longitude, latitude, height;
        Coord local;
        double up;
    };
    // Due north, across a pole, across the date line, and the centre itself.
    const Case cases[]{{11, 48, 500, {0, 3000}, 20},
                       {11, 48, 500, {1234, -987}, 15},
                       {30, 89.99, 0, {100, 5000}, 0},
                       {179.99, -20, 100, {5000, 0}, 7},
                       {5, 5, 0, {0, 0}, 0}};
    for (const Case& c : cases) {
        const auto xform = create<ILSRXform>(classes::LSRXform);
        const auto wgs84 = newReference(SpatialReference::fromCode(4326));
        ASSERT_EQ(xform->putref_PerspectiveCenter(newPoint({c.longitude, c.latitude}, c.height, wgs84.get()).get()),
                  S_OK);
        WKSPointZ p{c.local.x, c.local.y, c.up};
        const auto high = xform.query<IGeodataXform3D>();
        ASSERT_EQ(high->Transform3D(TransformForward, 1, &p), S_OK);

        char pipeline[300];
        std::snprintf(pipeline, sizeof pipeline,
                      "+proj=pipeline +step +proj=cart +ellps=WGS84 +step +proj=topocentric +ellps=WGS84 +lon_0=%.10f "
                      "+lat_0=%.10f +h_0=%.3f",
                      c.longitude, c.latitude, c.height);
        // The pipeline leads from geodetic to local coordinates, so its inverse matches the
        // forward direction here. Only EXPECT stands between this and proj_destroy, as a failing
        // ASSERT would return and leak the object.
        PJ* const proj = proj_create(nullptr, pipeline);
        const PJ_COORD geodetic = proj_trans(proj, PJ_INV, proj_coord(c.local.x, c.local.y, c.up, 0));
        EXPECT_NEAR(p.x, proj_todeg(geodetic.lp.lam), 1e-9);
        EXPECT_NEAR(p.y, proj_todeg(geodetic.lp.phi), 1e-10);
        EXPECT_NEAR(p.z, geodetic.lpz.z, 1e-5);
        proj_destroy(proj);
        // Goes back from the result of the forward call, in place, so that p must arrive at the
        // local coordinates again.
        ASSERT_EQ(high->Transform3D(TransformReverse, 1, &p), S_OK);
        EXPECT_NEAR(p.x, c.local.x, 1e-5);
        EXPECT_NEAR(p.y, c.local.y, 1e-5);
        EXPECT_NEAR(p.z, c.up, 1e-5);
        checkPersisted(xform);
    }
}

TEST(GCSShiftXform, MovesLongitudesByWholeTurns) {
    const auto xform = create<IGCSShiftXform2>(classes::GCSShiftXform);
    struct Case {
        vexaTransformDirection direction;
        double from, to;
    };
    // Both ends of the range stay as they are: 180 isn't turned into -180, and -540 + 360 stops at
    // -180. 3600000010 is 10 million turns and 10 degrees. Infinity must come back unchanged, as a
    // remainder of it would be NaN.
    for (const Case& c : {Case{TransformReverse, -10, 350},
                          {TransformReverse, 370, 370},
                          {TransformForward, 350, -10},
                          {TransformForward, 190, -170},
                          {TransformForward, 180, 180},
                          {TransformForward, -540, -180},
                          {TransformForward, 3600000010, 10},
                          {TransformForward, INFINITY, INFINITY}})
        EXPECT_EQ(moved(*xform, c.direction, {c.from, 5}), (Coord{c.to, 5})) << c.from;
    const auto across = [&](vexaTransformDirection direction, double left, double right) {
        const auto extent = newEnvelope({left, 0, right, 10});
        EXPECT_EQ(xform->TransformExtent(direction, extent.get()), S_OK);
        return boxOf(extent.get());
    };
    // 170 to 190 falls apart into 170 to 180 and -180 to -170, and the box around both is the
    // whole turn. 190 to 200 doesn't cross the edge and moves as one piece.
    const Box2 whole = across(TransformForward, 170, 190);
    EXPECT_NEAR(whole.xMin, -180, 1e-9);
    EXPECT_NEAR(whole.xMax, 180, 1e-9);
    EXPECT_NEAR(across(TransformReverse, -10, 10).width(), 360, 1e-9);
    EXPECT_EQ(across(TransformForward, 190, 200), (Box2{-170, 0, -160, 10}));

    ASSERT_EQ(xform->put_LeftLongitude(-100), S_OK);
    VARIANT_BOOL identity = VARIANT_FALSE;
    EXPECT_EQ(xform->get_IsIdentity(&identity), S_OK);
    EXPECT_TRUE(identity);
    // The extent sets the range that the reverse direction leads to: 200 now becomes 200 - 360 =
    // -160.
    ASSERT_EQ(xform->PutLongitudeExtent(-180, 180), S_OK);
    EXPECT_EQ(moved(*xform, TransformReverse, {200, 5}), (Coord{-160, 5}));
    checkPersisted(xform);
}

}  // namespace
}  // namespace vexa
