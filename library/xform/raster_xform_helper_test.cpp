/*
 * Tests ground refinement and the fitting of simpler transforms against one made-up sensor model,
 * whose distortion is a known formula. The first test sends image points to the ground and checks
 * them by going back through that formula. The second samples the model over an area, then
 * measures in image units how far each fitted transform strays from it, with bounds that loosen
 * from polynomial to projective to affine.
 */
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "xform/forward_refine.h"
#include "xform/xform_class.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// A model that is exact from the map to the image and only approximate in the other direction.
class Satellite final : public Object<Satellite, SensorXform<Satellite, IIdentityXform>> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-0000000000A3"};
    SensorState state;
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        for (WKSPointZ& p : points)
            if (direction == TransformForward) p = {p.x / 1000 + 9, p.y / 1000 + 47, p.z};
            else p = exact(p);
    }
    static WKSPointZ exact(const WKSPointZ& p) {
        // An image unit is a thousandth of a degree, bent by terms of second order. Height shifts
        // x by a hundredth of itself, so at height 300 the place 9, 47 lands at 3, 2, although the
        // approximate direction sends 0, 0 there.
        const double x = (p.x - 9) * 1000, y = (p.y - 47) * 1000;
        if (x > 900) return {NAN, NAN, NAN};
        return {x + 0.01 * p.z + 1e-4 * x * y, y + 3e-5 * x * x + 2, p.z};
    }
};

TEST(RefineForward, FindsWhereTheWayBackLeadsFrom) {
    const Ref<Satellite> xform = make<Satellite>();
    xform->state.constantZ = 300;
    // The last point would need ground beyond x = 900, where the model gives not-a-number.
    std::vector<WKSPointZ> points{{0, 0, 0}, {100, -200, 0}, {600, 500, 0}, {5000, 0, 0}};
    std::vector<WKSPointZ> ground = points;
    refineForward(*xform, ground);
    for (size_t i = 0; i < 3; ++i) {
        EXPECT_EQ(ground[i].z, 300);
        const WKSPointZ back = Satellite::exact(ground[i]);
        EXPECT_NEAR(back.x, points[i].x, 1e-4);
        EXPECT_NEAR(back.y, points[i].y, 1e-4);
    }
    EXPECT_TRUE(std::isnan(ground[3].x)) << "no ground leads there";
}

TEST(RasterXformHelper, FindsSimplerTransforms) {
    const Ref<Satellite> xform = make<Satellite>();
    const auto helper = create<IRasterXformHelper2>(classes::RasterXformHelper);
    const auto area = newEnvelope({9, 47, 9.2, 47.1});
    const auto image = create<IPointCollection>(classes::Multipoint),
               map = create<IPointCollection>(classes::Multipoint);
    EXPECT_EQ(helper->SamplePoints(xform.get(), area.get(), 200, image.get(), map.get()), S_OK);
    int32_t count = 0;
    EXPECT_EQ(map->get_PointCount(&count), S_OK);
    EXPECT_EQ(count, 200);
    EXPECT_EQ(helper->SamplePoints(xform.get(), area.get(), 0, image.get(), map.get()), E_INVALIDARG);

    const auto misses = [&](const Ref<IGeodataXform>& simpler) {
        double most = 0;
        for (const Coord p : {Coord{9.01, 47.01}, {9.1, 47.05}, {9.19, 47.09}}) {
            Coord exact = p, near = p;
            moveThrough(*xform, TransformReverse, {&exact, 1});
            moveThrough(*simpler, TransformReverse, {&near, 1});
            most = std::max(most, std::hypot(exact.x - near.x, exact.y - near.y));
        }
        return most;
    };
    Ref<IGeodataXform> simpler;
    // Order 2 holds the model's x * y and x * x terms, so little more than rounding may remain.
    ASSERT_EQ(helper->ApproximatePolynomial(xform.get(), area.get(), 2, simpler.out()), S_OK);
    EXPECT_LT(misses(simpler), 1e-6);
    // The strip is 0.2 units high, while `misses` also looks 40 units to either side of it.
    const auto strip = newEnvelope({9, 47.0499, 9.2, 47.0501});
    ASSERT_EQ(helper->ApproximatePolynomial(xform.get(), strip.get(), 2, simpler.out()), S_OK);
    EXPECT_LT(misses(simpler), 1e-3) << "one row of points says nothing of what lies beside it";
    ASSERT_EQ(helper->ApproximateProjective(xform.get(), area.get(), simpler.out()), S_OK);
    EXPECT_LT(misses(simpler), 0.5);
    ASSERT_EQ(helper->ApproximateAffine(xform.get(), area.get(), simpler.out()), S_OK);
    EXPECT_LT(misses(simpler), 3);
    // A single place settles no fit. `simpler` held the affine transform until now and must end up
    // empty.
    EXPECT_NE(helper->ApproximatePolynomial(xform.get(), newEnvelope({9, 47, 9, 47}).get(), 1, simpler.out()), S_OK);
    EXPECT_FALSE(simpler) << "no object that was never fitted";
}

}  // namespace
}  // namespace vexa
