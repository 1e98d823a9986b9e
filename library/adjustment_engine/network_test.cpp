#include "adjustment_engine/network.h"
#include "adjustment_engine/similarity.h"
#include "adjustment_engine/test_views.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

TEST(Network, GrowsFromWhatImagesSeeAlone) {
    const struct {
        const char* what;
        int first, end;
        bool flat;
    } cases[]{
        {"the whole block", 0, TestBlock::images, false},
        {"one strip", 0, TestBlock::frames, false},
        {"flat ground", 0, TestBlock::images, true},
        {"one strip over flat ground", 0, TestBlock::frames, true},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        TestViews views(0.3, 6, one.first, one.end, one.flat);
        const Block truth = views.block;
        for (BlockImage& image : views.block.images) {
            image.centre = {};
            image.rotation = {};
            image.isPlaced = false;
        }
        const size_t placed = buildNetwork(views.block);
        EXPECT_EQ(placed, truth.images.size());
        std::vector<Vector3> from, to;
        for (size_t i = 0; i < truth.images.size(); ++i)
            if (views.block.images[i].isPlaced) {
                from.push_back(views.block.images[i].centre);
                to.push_back(truth.images[i].centre);
            }
        const auto way = Similarity::between(from, to);
        ASSERT_TRUE(way);
        double worst = 0;
        for (size_t i = 0; i < from.size(); ++i) {
            const Vector3 at = way->apply(from[i]);
            worst = std::max(worst, std::hypot(at[0] - to[i][0], at[1] - to[i][1], at[2] - to[i][2]));
        }
        EXPECT_LT(worst, 0.5);
    }
}

}  // namespace
}  // namespace vexa
