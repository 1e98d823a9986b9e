/*
 * Checks comparisons and unit sizes of spatial references, and the horizon to which projected
 * areas are clipped. The first test compares references that differ in left longitude, in heights
 * or in being unknown. The second projects the world and a small square and compares the results
 * with known sizes of the earth.
 */
#include "platform/geometry/reference_questions.h"

#include "platform/geometry/horizon.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

Ref<ISpatialReference> reference(int code, int heights = 0) {
    return newReference(SpatialReference::fromCode(code, heights));
}

TEST(ReferenceQuestions, CompareWhatMatters) {
    const Ref<ISpatialReference> degrees = reference(4326), east = reference(4326),
                                 unknown = newReference(SpatialReference());
    // From here on, the two references to 4326 differ in their left longitude.
    east->put_LeftLongitude(0);
    EXPECT_TRUE(IsSameSpatialReference(nullptr, unknown.get()));
    EXPECT_FALSE(IsSameSpatialReference(degrees.get(), unknown.get()));
    EXPECT_FALSE(IsSameSpatialReference(degrees.get(), east.get()));
    EXPECT_TRUE(IsEqualLeftLongitudeNoNames(degrees.get(), east.get()));
    EXPECT_TRUE(NeedVerticalProj(reference(4326, 5773).get(), reference(4326, 115700).get()));
    EXPECT_FALSE(NeedVerticalProj(reference(4326, 5773).get(), degrees.get()));
    // The extent's centre is at latitude 60, where the cosine is 0.5, so the factor is (1 + 0.5) /
    // 2 = 0.75.
    EXPECT_NEAR(ComputeMetersPerXYUnit(degrees.get(), {0, 59, 1, 61}), 111319.49 * 0.75, 1);
    EXPECT_NEAR(ComputeMetersPerXYUnit(reference(2263).get(), {}), 0.3048, 1e-4);
}

TEST(Horizon, EndsWhereProjectionsTear) {
    const Projection utm(SpatialReference::fromCode(4326), SpatialReference::fromCode(32633)),
        disc(SpatialReference::fromCode(4326), SpatialReference::fromCode(3035));
    const Box2 world{-180, -90, 180, 90};
    // The left edge lies opposite the central meridian of zone 33: 15 - 180 = -165.
    EXPECT_EQ(horizonOf(utm.target()).left, -165);
    const SpatialReference shifted =
        SpatialReference::fromText("+proj=utm +zone=33 +ellps=bessel +towgs84=600,70,400 +type=crs");
    EXPECT_EQ(horizonOf(shifted).left, -165) << "a datum shift of its own doesn't hide the projection";
    EXPECT_TRUE(containsPoint(horizonOf(utm.target()).degrees, {15, 50}));
    // 90 degrees from the central meridian, the equator is infinitely far away.
    EXPECT_FALSE(containsPoint(horizonOf(utm.target()).degrees, {105, 0.5}));
    EXPECT_LT(projected(world, utm).width(), 4e7);
    // An equal-area azimuthal projection maps a sphere of radius R to a disc of radius 2R, hence a
    // width of 4R.
    EXPECT_NEAR(projected(world, disc).width(), 4 * 6371000, 1e5);  // the disc shows the whole earth
    // Small areas aren't clipped to the horizon, even outside the zone.
    EXPECT_EQ(projected(polygonOf({20, 50, 20.001, 50.001}), utm).points.size(), 5u);

    // Half the equator: pi times the radius 6378137.
    EXPECT_NEAR(turnOf(SpatialReference::fromCode(3857))->second, 20037508.34, 0.01);
    EXPECT_FALSE(turnOf(utm.target()));
    EXPECT_TRUE(wrapsAround(SpatialReference::fromCode(4326), 0, 360, 1));
    // Ten degrees are missing from a full turn.
    EXPECT_FALSE(wrapsAround(SpatialReference::fromCode(4326), 0, 350, 1));
}

}  // namespace
}  // namespace vexa
