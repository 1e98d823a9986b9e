/*
 * Checks the lens distortion transform through its COM interface: that both directions agree with
 * known pixels and undo each other, which parameters it refuses, and that it survives storage. The
 * helpers put names and values into a property set, hand that to a new transform and move single
 * points through it. Forward leads from the raw image to the ideal, undistorted one, and Reverse
 * leads back. Points are pixels whose y is the negated row, so row 1500 is y = -1500.
 */
#include <vexa/camera.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/test_persisted.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vexa {
namespace {

using Values = std::vector<std::pair<const char*, Variant>>;
Ref<IPropertySet> parametersOf(const Values& values) {
    const Ref<IPropertySet> set = newPropertySet();
    for (const auto& [name, value] : values) setProperty(set.get(), name, value);
    return set;
}
// A refused set is reported but the lens is still returned: gtest's ASSERT macros need a function
// that returns void, so only EXPECT can stand here.
Ref<IDistortionXform> lensOf(const Values& values) {
    const auto lens = create<IDistortionXform>(classes::DistortionXform);
    EXPECT_EQ(lens->put_DistortionProperties(parametersOf(values).get()), S_OK);
    return lens;
}
// Transform overwrites the point it is given. Taking the point by value keeps the caller's own
// point for the comparison afterwards.
WKSPoint moved(const Ref<IDistortionXform>& lens, vexaTransformDirection direction, WKSPoint point) {
    EXPECT_EQ(lens->Transform(direction, 1, &point), S_OK);
    return point;
}
void expectNear(WKSPoint a, WKSPoint b, double within) {
    EXPECT_NEAR(a.x, b.x, within);
    EXPECT_NEAR(a.y, b.y, within);
}
// VARIANT_TRUE is -1, so the answer is compared with VARIANT_FALSE and not with 1.
bool isIdentity(const Ref<IDistortionXform>& lens) {
    VARIANT_BOOL identity = VARIANT_FALSE;
    EXPECT_EQ(lens->get_IsIdentity(&identity), S_OK);
    return identity != VARIANT_FALSE;
}

// The first four numbers belong to the raw image, the next four to the ideal one. Because the two
// sets differ, even the middle of the lens changes its pixel.
const Values wide{{"Model", "OpenCV Perspective"},
                  {"fx", 3000.0},
                  {"fy", 3010.0},
                  {"cx", 2010.5},
                  {"cy", 1490.25},
                  {"fx_undistort", 2800.0},
                  {"fy_undistort", 2800.0},
                  {"cx_undistrot", 2000.0},
                  {"cy_undistort", 1500.0},
                  {"k1", -0.28},
                  {"k2", 0.09},
                  {"k3", -0.013},
                  {"p1", 0.0011},
                  {"p2", -0.0007}};

TEST(DistortionXform, AgreesWithOpenCv) {
    // The corners and two more pixels, with the places that OpenCV's projectPoints gives for them.
    const WKSPoint ideal[] = {{0, 0}, {3999, -2999}, {1200, -2500}, {3000, -100}};
    // For the first point, x = (0 - 2000) / 2800 = -0.714286 and y = (0 - 1500) / 2800 =
    // -0.535714, so r² = 0.797194 and the radial factor is 0.827396. With the terms of p1 and p2,
    // x becomes -0.591428, and -0.591428 * 3000 + 2010.5 gives column 236.217.
    const WKSPoint raw[] = {{236.216824, -159.001185},
                            {3781.623292, -2826.692737},
                            {1198.832005, -2508.358613},
                            {2979.151904, -129.753330}};
    const Ref<IDistortionXform> lens = lensOf(wide);
    for (size_t i = 0; i < std::size(ideal); ++i) {
        // The way to the raw image is held to the six decimals of the table. The way back starts
        // from those rounded pixels and has to undo the polynomial, so it gets a hundredth of a
        // pixel.
        expectNear(moved(lens, TransformReverse, ideal[i]), raw[i], 1e-5);
        expectNear(moved(lens, TransformForward, raw[i]), ideal[i], 0.01);
    }
}

TEST(DistortionXform, BothWaysMeetOnFilmsOfAllTurns) {
    for (const double turn : {1.0, 2.0, 3.0, 4.0, 5.0})
        for (const double direction : {0.0, 1.0}) {
            const Ref<IDistortionXform> lens = lensOf({{"Model", "Vexa Perspective"},
                                                       {"ps", 0.006},
                                                       {"w", 36.0},
                                                       {"h", 24.0},
                                                       {"cx", 0.3},
                                                       {"cy", -0.2},
                                                       {"cx_undistrot", 0.3},
                                                       {"cy_undistort", -0.2},
                                                       {"k1", 1e-4},
                                                       {"p1", 2e-5},
                                                       {"FCS", turn},
                                                       {"dd", direction}});
            SCOPED_TRACE(turn);
            const WKSPoint ideal{400, -300}, raw = moved(lens, TransformReverse, ideal);
            // Without this, a lens that moves nothing would pass the round trip below. Here k1 *
            // r² is about 0.035 at some 18 mm from the middle, which is roughly 100 pixels of
            // 0.006 mm.
            EXPECT_GT(std::hypot(raw.x - ideal.x, raw.y - ideal.y), 50);
            expectNear(moved(lens, TransformForward, raw), ideal, 0.01);
        }

    // The middle of 6001 columns and 4001 rows is column 3000, row 2000. At 1 mm to the right of it the polynomial
    // moves a point by 0.01 mm, which is one pixel. The sign depends on the direction of the polynomial.
    const auto shifted = [](double direction, double turn, vexaTransformDirection way, WKSPoint point) {
        return moved(lensOf({{"Model", "Vexa Perspective"},
                             {"ps", 0.01},
                             {"w", 60.0},
                             {"h", 40.0},
                             {"cx", 0.0},
                             {"cy", 0.0},
                             {"k1", 0.01},
                             {"dd", direction},
                             {"FCS", turn}}),
                     way, point);
    };
    expectNear(shifted(1, 1, TransformReverse, {3100, -2000}), {3101, -2000}, 1e-9);
    expectNear(shifted(0, 1, TransformForward, {3100, -2000}), {3099, -2000}, 1e-9);
    // Half a turn leaves the middle where it is, and k1 acts alike on all sides, so the result is
    // that of turn 1.
    expectNear(shifted(1, 3, TransformReverse, {3100, -2000}), {3101, -2000}, 1e-9);
    // A quarter turn swaps the sides: 4001 columns and 6001 rows, with the middle at column 2000,
    // row 3000. The point lies 100 pixels above it and moves one pixel further up.
    expectNear(shifted(1, 2, TransformReverse, {2000, -2900}), {2000, -2899}, 1e-9);
}

TEST(DistortionXform, RefusesWhatIsNoLens) {
    const auto lens = create<IDistortionXform>(classes::DistortionXform);
    Ref<IPropertySet> kept;
    EXPECT_TRUE(isIdentity(lens));
    EXPECT_EQ(lens->get_DistortionProperties(kept.out()), E_INVALIDARG);
    const Ref<IPropertySet> good = parametersOf(wide);
    ASSERT_EQ(lens->put_DistortionProperties(good.get()), S_OK);
    setProperty(good.get(), "fx", Variant(1.0));  // the transform has a copy
    // At the raw principal point the offsets are zero, so every distortion term drops out and only
    // the shift between the two principal points remains.
    expectNear(moved(lens, TransformForward, {2010.5, -1490.25}), {2000, -1500}, 1e-9);

    struct Case {
        Values values;
        HRESULT result;
    };
    const Case cases[] = {
        {{{"fx", 1.0}}, E_INVALIDARG},
        {{{"Model", 3}}, E_INVALIDARG},
        {{{"Model", "opencv perspective"}}, E_FAIL},
        {{{"Model", "OpenCV Perspective"}, {"fx", 1.0}, {"cx", 1.0}, {"cy", 1.0}}, E_INVALIDARG},
        {{{"Model", "OpenCV Perspective"}, {"fx", "1"}, {"fy", 1.0}, {"cx", 1.0}, {"cy", 1.0}}, E_INVALIDARG},
    };
    for (const Case& one : cases) {
        // A refused set makes the lens an identity, yet the last accepted parameters can still be
        // read. The cases are a missing model, a model that isn't text, one in the wrong case, a
        // missing fy, and an fx given as text.
        EXPECT_EQ(lens->put_DistortionProperties(parametersOf(one.values).get()), one.result);
        EXPECT_TRUE(isIdentity(lens));
        ASSERT_EQ(lens->get_DistortionProperties(kept.out()), S_OK);
        EXPECT_EQ(property(kept.get(), "fx").as<double>(), 3000);
    }
    // Pixels without a size have no places, but don't keep the lens from being made.
    EXPECT_EQ(lens->put_DistortionProperties(
                  parametersOf(
                      {{"Model", "Vexa Perspective"}, {"ps", 0.0}, {"w", 36.0}, {"h", 24.0}, {"cx", 0.0}, {"cy", 0.0}})
                      .get()),
              S_OK);
    EXPECT_EQ(lens->put_DistortionProperties(nullptr), E_POINTER);
    EXPECT_EQ(lens->put_DistortionProperties(parametersOf({{"Model", "Identity"}}).get()), S_OK);
    EXPECT_TRUE(isIdentity(lens));
}

TEST(DistortionXform, IsStoredWithItsLens) {
    const Ref<IDistortionXform> lens = lensOf(wide);
    checkPersisted(lens);
    const auto loaded = fromRecord(recordOf(lens.get())).query<IDistortionXform>();
    // The tolerance is 0, so the stored numbers must come back without any rounding.
    expectNear(moved(loaded, TransformForward, {10, -20}), moved(lens, TransformForward, {10, -20}), 0);
}

}  // namespace
}  // namespace vexa
