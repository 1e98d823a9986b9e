/*
 * Checks that raising every third point by 12 leaves the level of each image in use within 0.2 of
 * the ground's.
 */
#include "adjustment_engine/levels.h"
#include "adjustment_engine/test_views.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

TEST(Levels, AreThoseOfTheGroundAndNotOfTrees) {
    TestViews views(0, 6, 0, TestBlock::images, true);
    Block& block = views.block;
    for (size_t p = 0; p < block.points.size(); ++p)
        if (p % 3 == 0) block.points[p][2] += 12;
    // Without a sight in use, image 5 has no heights for a median, so its level stays NaN.
    for (Sight& sight : block.sights) sight.isUsed = sight.image != 5;
    const std::vector<double> levels = levelsOf(block);
    for (size_t i = 0; i < levels.size(); ++i) {
        if (i == 5) EXPECT_TRUE(std::isnan(levels[i]));
        else EXPECT_NEAR(levels[i], TestBlock::level, 0.2) << i;
    }
}

}  // namespace
}  // namespace vexa
