/*
 * Checks that `Similarity::between` recovers a known transformation from exact pairs, and refuses
 * points on one line and sets of two.
 */
#include "adjustment_engine/similarity.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

TEST(Similarity, IsFoundWherePointsSettleIt) {
    const Similarity way{2.5, rotationOf(100, 20, -30, true), {412000, 5200000, 440}};
    std::vector<Vector3> from, to;
    // The points are neither on a line nor in a plane, which settles the rotation.
    for (int i = 0; i < 6; ++i)
        from.push_back({i * 1.0, i % 2 * 0.3, i % 3 * 0.01}), to.push_back(way.apply(from.back()));
    const auto found = Similarity::between(from, to);
    ASSERT_TRUE(found);
    EXPECT_NEAR(found->scale, way.scale, 1e-8);
    for (size_t i = 0; i < 9; ++i) EXPECT_NEAR(found->rotation[i], way.rotation[i], 1e-6);
    for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(found->apply(from[5])[i], to[5][i], 1e-6);

    EXPECT_GT(widthBesideLength(to), 0.01);
    for (Vector3& p : from) {
        p[1] = 2 * p[0];
        p[2] = 0;
    }
    EXPECT_LT(widthBesideLength(from), 0.01);
    EXPECT_FALSE(Similarity::between(from, to));
    // The points of `to` are still spread out, so only their number can cause the refusal.
    EXPECT_FALSE(Similarity::between(std::span(to).first(2), std::span(to).first(2)));
}

}  // namespace
}  // namespace vexa
