/*
 * Checks the scanner model against simulated flights, first directly and then through the
 * transform that hosts use. The direct tests compare toGround with simple geometry, bound the
 * shifts by refraction and aberration, and send the results back through toImage. The transform
 * tests compare the fitted polynomials with the exact model, store and reload a scene, and try
 * values that must be refused.
 */
#include "platform/core/test_persisted.h"
#include "sensor/satellite/test_flight.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vexa {
namespace {

TEST(Pushbroom, MeetsTheGroundThatItsRaysMeet) {
    for (const double latitude : {-80, -35, 0, 20, 55, 80})
        for (const double pitch : {-35, -20, 0, 20, 35}) {
            SCOPED_TRACE(testing::Message() << "latitude " << latitude << ", pitch " << pitch);
            // The two flights differ in their last argument alone, so comparing their scanners
            // isolates aberration, while comparing the first one with plain geometry isolates
            // refraction.
            const Flight still{latitude, 179.99, pitch, 0}, flying{latitude, 179.99, pitch};
            const Pushbroom scanner(still.scene()), moving(flying.scene());
            for (const auto& [column, line, height] :
                 {std::tuple(0.0, 10.0, 0.0), {1999, 2990, 3000}, {1000, 1500, 500}, {20.5, 2700.25, -100}}) {
                const auto there = scanner.toGround({column, -line}, height);
                ASSERT_TRUE(there);
                EXPECT_GT(there->x, 170);  // no jump at 180 degrees
                const Geocentric straight = still.groundOf(column, line, height),
                                 found = toGeocentric({there->x, there->y, height});
                // Refraction moves places by some metres, and only towards the nadir.
                const double moved = lengthOf(minus(found, straight)), tangent = std::tan(std::fabs(pitch) * degree);
                EXPECT_GT(moved, 2.3 * tangent - 0.1);
                // The angle of incidence exceeds the pitch because the earth is curved. At a pitch
                // of 35 degrees from 750 km its sine is about 0.64, and tan i / cos² i is about
                // 1.42, or 2.0 times the tangent of the pitch; hence the factor 2.1.
                EXPECT_LT(moved, 2.3 * 2.1 * tangent + 0.1);
                const Vector3 below = still.place(firstTime + line / rate);
                // Both products contain the distance of the sensor from the earth's centre, about
                // 7.1e6 m, so the slack of 1e6 is about 0.14 m of movement.
                EXPECT_GE(dot(found, below), dot(straight, below) - 1e6);

                const auto seen = moving.toGround({column, -line}, height);
                ASSERT_TRUE(seen);
                // Aberration at 7.4 km/s, from 750 km and more: the true place lies behind the place that is seen.
                const Vector3 shift = minus(toGeocentric({seen->x, seen->y, height}), found);
                const double along = dot(shift, still.onCircle(still.angleAt(firstTime + line / rate) + M_PI / 2));
                // Straight down from 750 km the shift is 7400 / 299792458 * 750000 = 18.5 m;
                // slanted rays are longer and give more.
                EXPECT_LT(along, -17);
                EXPECT_GT(along, -45);

                // A longitude that is a full turn away must lead to the same pixel.
                const auto back = moving.toImage({seen->x - 360, seen->y, height});
                ASSERT_TRUE(back);
                EXPECT_NEAR(back->x, column, 1e-3);
                EXPECT_NEAR(back->y, -line, 1e-3);
            }
            EXPECT_FALSE(moving.toImage({0, -latitude, 0}));  // on the far side of the earth
        }
}

TEST(Pushbroom, ReadsTheTimesOfLinesFromMeasuredOnes) {
    PushbroomScene scene = Flight{30, 10, 5}.scene();
    const Pushbroom even(scene);
    // The second half of the lines was recorded at half the rate.
    scene.rows = 2000;
    scene.lineTimeBase = firstTime;
    scene.lineTimeCount = 3;
    scene.lineTimes = {0, 0, 1000, 1000 / rate, 2000, 3000 / rate};
    const Pushbroom measured(scene);
    const auto same = measured.toGround({7, -900}, 0), later = measured.toGround({7, -1500}, 0);
    ASSERT_TRUE(same && later);
    EXPECT_NEAR(same->y, even.toGround({7, -900}, 0)->y, 1e-12);
    EXPECT_NEAR(later->y, even.toGround({7, -2000}, 0)->y, 1e-12);
    const auto back = measured.toImage({later->x, later->y, 0});
    ASSERT_TRUE(back);
    EXPECT_NEAR(back->y, -1500, 1e-4);
}

TEST(PushbroomXform, IsComeCloseToByItsPolynomials) {
    const auto xform = transformOf(Flight{-47, 180, 20}.scene());
    int32_t count = 0;
    double *ground = nullptr, *image = nullptr;
    ASSERT_EQ(xform->ComputeModel(&count, &ground, &image), S_OK);
    // 11 columns, 11 rows and 5 heights, with no ray missing the ground.
    ASSERT_EQ(count, 605);
    Ref<IGeodataXform> rpc;
    ASSERT_EQ(xform->CreateRPCXform(rpc.out()), S_OK);
    RpcModel there, back;
    ASSERT_EQ(xform->QueryRPC(there.values.data(), back.values.data()), S_OK);
    // A step of 7 shares no factor with 11 or 5, so the sampled points vary in column, row and
    // height.
    for (int i = 0; i < count; i += 7) {
        const double *g = ground + 3 * i, *p = image + 2 * i;
        WKSPointZ exact{g[0], g[1], g[2]}, close = exact;
        ASSERT_EQ(xform.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &exact), S_OK);
        ASSERT_EQ(rpc.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &close), S_OK);
        EXPECT_NEAR(exact.x, p[0], 1e-4);
        EXPECT_NEAR(exact.y, -p[1], 1e-4);
        EXPECT_NEAR(close.x, p[0], 0.01);
        EXPECT_NEAR(close.y, -p[1], 0.01);
        WKSPointZ place{p[0], p[1], g[2]};  // ground and image are exchanged in this model
        back.toImage({&place, 1});
        EXPECT_NEAR(place.x, g[0], 1e-7);
        EXPECT_NEAR(-place.y, g[1], 1e-7);
    }
    // ComputeModel hands both arrays over to its caller.
    delete[] ground;
    delete[] image;

    Ref<IGeometryCollection> domains;
    ASSERT_EQ(xform->get_Domains(domains.out()), S_OK);
    EXPECT_TRUE(domains);
}

TEST(PushbroomXform, KeepsItsSceneAndLeadsOnByTextsAlone) {
    const auto xform = transformOf(Flight{20, 30, -10}.scene());
    checkPersisted(xform, false);
    WKSPoint exact{500, -700}, close = exact;
    ASSERT_EQ(xform->Transform(TransformForward, 1, &exact), S_OK);
    // The text holds no scene, so the reloaded transform answers from its polynomials. The
    // tolerance of 1e-7 degrees is about a centimetre on the ground.
    ASSERT_EQ(fromXml(toXml(xform.get())).query<IGeodataXform>()->Transform(TransformForward, 1, &close), S_OK);
    EXPECT_NEAR(close.x, exact.x, 1e-7);
    EXPECT_NEAR(close.y, exact.y, 1e-7);
}

TEST(PushbroomXform, RefusesWhatIsNoScene) {
    const auto xform = create<IPushbroomXform>(classes::PushbroomXform);
    WKSPoint point{1, -1};
    EXPECT_EQ(xform->Transform(TransformForward, 1, &point), E_INVALIDARG);
    Ref<IDoubleArray> positions, velocities;
    int32_t count = 7;
    double start = 0, step = 0, low = 0, high = 0, z = 0;
    EXPECT_EQ(xform->QueryEphemeris(&count, &start, &step, positions.out(), velocities.out()), E_FAIL);
    EXPECT_EQ(count, 0);
    const auto twelve = newDoubleArray(std::vector<double>(12)), fifteen = newDoubleArray(std::vector<double>(15));
    // Twelve numbers do fit four places, but five are the minimum. In the next call the speeds are
    // too few for the places.
    EXPECT_EQ(xform->PutEphemeris(4, 1, 1, twelve.get(), twelve.get()), E_INVALIDARG);
    EXPECT_EQ(xform->PutEphemeris(5, 1, 1, fifteen.get(), twelve.get()), E_INVALIDARG);
    EXPECT_EQ(xform->PutHeightRange(100, 100), E_INVALIDARG);
    // The range keeps its width of 2000 and moves with its middle from 500 to 200, which gives
    // -800 to 1200. Setting a range moves the constant height in turn.
    ASSERT_EQ(xform.query<ISensorXform>()->put_ConstantZ(200), S_OK);
    ASSERT_EQ(xform->QueryHeightRange(&low, &high), S_OK);
    EXPECT_EQ(low, -800);
    EXPECT_EQ(high, 1200);
    ASSERT_EQ(xform->PutHeightRange(0, 1000), S_OK);
    ASSERT_EQ(xform.query<ISensorXform>()->get_ConstantZ(&z), S_OK);
    EXPECT_EQ(z, 500);

    PushbroomScene late = Flight{20, 30, 0}.scene();
    // The attitudes now begin too late for the first lines, which the constructor of Pushbroom
    // refuses when ComputeModel builds the model.
    late.attitudeStart += 2;
    EXPECT_EQ(transformOf(late)->ComputeModel(nullptr, nullptr, nullptr), E_INVALIDARG);
}

}  // namespace
}  // namespace vexa
