// The exported sensor parameters lead to the same places on the ground.
#include "command/sensor_model.h"

#include <vexa/camera.h>
#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/geometry/objects.h"
#include "xform/transform_chain.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace vexa {
namespace {

// 2001 x 1001 pixels of 0.01 mm, focal length 50 mm.
Ref<IGeodataXform> camera() {
    const auto made = create<IFrameXform5>(classes::FrameXform);
    // The offsets put the film's origin in the middle of the image: -10 + 0.01 * 1000 is 0 at
    // column 1000, and 5 + 0.01 * -500 is 0 at y = -500, since y falls from row to row. This gives
    // the 2001 x 1001 pixels that the test expects.
    check(made->DefineInteriorOrientation(TransformForward,
                                          Variant(std::vector<double>{-10, 0.01, 0, 5, 0, 0.01}).get()));
    check(made->put_FocalLength(50));
    check(made->PutOrientationAngles(3, -4, 70, VARIANT_TRUE));
    check(made->putref_SensorPosition(newPoint({500000, 5300000}, 2000).get()));
    check(made->put_AverageZ(400));
    check(made->putref_SpatialReference(newReference(SpatialReference::fromCode(32633, 5773)).get()));
    return made;
}
Ref<IGeodataXform> rational() {
    const auto made = create<IRPCXform>(classes::RPCXform);
    std::vector<double> all(90);
    all[5] = all[6] = all[7] = all[8] = all[9] = all[11] = all[30] = all[52] = all[70] = 1;
    check(made->PutCoefficients(all.data()));
    check(made.query<ISensorXform>()->put_ConstantZ(123));
    return made;
}
// Moves x only.
Ref<IGeodataXform> shift(double by) { return affineXform(Affine{.c = by}, nullptr); }
Ref<IGeodataXform> chainOf(std::vector<Ref<IGeodataXform>> steps) {
    return TransformChain{std::move(steps)}.combinedXform();
}

// Computes the image position of a ground point from the JSON alone and compares it with the
// camera's own reverse transform. The shift behind the camera must have no effect on the
// parameters.
TEST(SensorModel, ParametersFollowTheCollinearityEquations) {
    const Ref<IGeodataXform> xform = camera();
    const Json told = sensorJson(chainOf({xform, shift(5)}).get(), true);
    EXPECT_EQ(told["type"], "Frame");
    EXPECT_EQ(told["srs"]["name"], "WGS 84 / UTM zone 33N / VCS: EGM96 height");
    EXPECT_EQ(told["srs"]["vcsCode"], 5773);
    EXPECT_EQ(told["w"], 2001);
    EXPECT_EQ(told["h"], 1001);
    EXPECT_FALSE(told.contains("konradyParameters"));

    const auto angle = [&](const char* name) { return told[name].get<double>() * std::numbers::pi / 180; };
    // The sense of rotation is applied to the sines only, because a cosine is the same for both
    // signs.
    const double o = angle("omega"), p = angle("phi"), k = angle("kappa"), turn = told["rotation"].get<int>();
    const double so = std::sin(o * turn), co = std::cos(o), sp = std::sin(p * turn), cp = std::cos(p),
                 sk = std::sin(k * turn), ck = std::cos(k);
    // Turns a vector from ground axes to the axes of the camera.
    const double m[3][3] = {{cp * ck, co * sk + so * sp * ck, so * sk - co * sp * ck},
                            {-cp * sk, co * ck - so * sp * sk, so * ck + co * sp * sk},
                            {sp, -so * cp, co * cp}};
    WKSPoint ground{500120, 5300090};
    // From the camera to the ground point: 120, 90 and 400 - 2000 = -1600.
    const double d[3] = {ground.x - told["perspectiveCenter"][0].get<double>(),
                         ground.y - told["perspectiveCenter"][1].get<double>(),
                         told["averageZ"].get<double>() - told["perspectiveCenter"][2].get<double>()};
    double film[3] = {};
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) film[i] += m[i][j] * d[j];
    const double f = told["focalLength"].get<double>(), size = told["pixelsize"].get<double>();
    // This overwrites the ground point with image coordinates, so the vector above must be
    // computed before it.
    ASSERT_EQ(xform->Transform(TransformReverse, 1, &ground), S_OK);
    // The film coordinate less the offset, divided by the pixel size, is the pixel. This short
    // form suffices because the film isn't rotated and its pixels are square.
    EXPECT_NEAR(ground.x, (-f * film[0] / film[2] - told["affine"][0].get<double>()) / size, 1e-6);
    EXPECT_NEAR(ground.y, (-f * film[1] / film[2] - told["affine"][3].get<double>()) / size, 1e-6);
}

TEST(SensorModel, OnlyWhatComesBehindItIsLeftOut) {
    const auto approximation = create<IApproximationXform>(classes::ApproximationXform);
    check(approximation->putref_GeodataXform(rational().get()));
    // The model is hidden in an approximation between two shifts. The shift by 7 must stay, as it
    // acts before the model, and the shift by 9 must go.
    const Ref<IGeodataXform> whole = chainOf({shift(7), approximation, shift(9)});
    const std::vector<Ref<IGeodataXform>> steps = TransformChain::of(upToSensor(whole.get()).get()).steps;
    ASSERT_EQ(steps.size(), 2u);
    EXPECT_TRUE(steps[1].query<IRPCXform>());
    // The caller's chain keeps its three steps, because upToSensor shortens a list of its own.
    EXPECT_EQ(TransformChain::of(whole.get()).steps.size(), 3u);
    EXPECT_FALSE(upToSensor(shift(1).get()));
    EXPECT_TRUE(sensorJson(shift(1).get(), true).is_null());

    const Json told = sensorJson(whole.get(), true);
    EXPECT_EQ(told["type"], "RPC");
    EXPECT_EQ(told["parameters"].size(), 90u);
    // The adjustment is exported in reverse, so the shift by 7 appears as -7.
    EXPECT_EQ(told["affine"], (Json{-7.0, 1.0, 0.0, 0.0, 0.0, 1.0}));
    EXPECT_EQ(told["averageZ"], 123.0);
    // Without parameters, only "type" and "srs" are written.
    EXPECT_EQ(sensorJson(whole.get(), false).size(), 2u);
}

}  // namespace
}  // namespace vexa
