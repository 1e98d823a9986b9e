/*
 * Builds networks from simulated sights alone and compares their camera centres with the true
 * ones, then turns a finished strip away from its recorded places and checks that the fit brings
 * the view directions back. Both tests keep a copy of the truth before they disturb the block.
 */
#include "adjustment_engine/lean.h"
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
        // Only the poses need clearing: the network sets all points to NaN itself before it grows
        // from a pair.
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
        // The fit takes out the network's arbitrary position, rotation and scale, so `worst`
        // measures only how far it is distorted.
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

// Without recorded angles, cameras count as looking straight down. That must not tilt a strip whose cameras look ahead.
TEST(Network, StripsSlopeAsTheirPlacesTell) {
    Block block = TestViews(0.3, 6, 0, TestBlock::frames).block;
    std::vector<BlockImage> recordedImages = block.images;
    setUpright(block, {0.25, 0, 0});
    for (size_t i = 0; i < recordedImages.size(); ++i) {
        // The third row is the view direction, here (0, 0, -1).
        recordedImages[i].rotation = {1, 0, 0, 0, -1, 0, 0, 0, -1};
        // With the centres back at their recorded places, only the rotations keep the tilt of
        // 0.25.
        block.images[i].centre = recordedImages[i].centre;
    }
    const Block truth = block;
    setUpright(block, {-0.2, 0.3, 0});
    ASSERT_TRUE(fitToPlaces(block, recordedImages));
    // Elements 6 to 8 are the view direction in the map. Had the fit tilted the strip until its
    // cameras looked straight down, they would be off by about sin 0.25 = 0.25.
    for (size_t i = 0; i < recordedImages.size(); ++i)
        for (size_t k = 6; k < 9; ++k) EXPECT_NEAR(block.images[i].rotation[k], truth.images[i].rotation[k], 0.03) << i;
}

}  // namespace
}  // namespace vexa
