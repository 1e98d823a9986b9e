/*
 * Checks which blocks two planners hand out for images laid out as plain rectangles. The tests of
 * TiePointPlan build footprints with imageAt and drain a plan through blocksOf, which can report
 * images as matched between two blocks, so that the effect shows in the blocks that follow. The
 * test of ControlPointPlan drains its plan itself and compares the tiles taken with overlaps
 * worked out from the boxes.
 */
#include "registration/tie_points/planner.h"

#include "registration/tie_points/control_planner.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace vexa {
namespace {

PlannedImage imageAt(int32_t id, const Box2& box) {
    // With a cell size of 1, lengths on the ground are also lengths in cells.
    return {.id = id, .name = "img" + std::to_string(id), .footprint = polygonOf(box), .cellSize = 1, .camera = {}};
}
std::vector<TiePointPlan::Block> blocksOf(std::vector<PlannedImage> images, PlanOptions options,
                                          std::vector<int32_t> matched = {}) {
    TiePointPlan plan(std::move(images), std::move(options));
    std::vector<TiePointPlan::Block> blocks;
    for (TiePointPlan::Block block; plan.nextBlock(block);) {
        blocks.push_back(block);
        // The report has to come between two calls of nextBlock, as it can affect just the blocks
        // still to be handed out.
        if (std::ranges::find(matched, block.image) != matched.end()) plan.addMatched(block.image);
    }
    return blocks;
}
auto countOf(const std::vector<TiePointPlan::Block>& blocks, int32_t image) {
    return std::ranges::count(blocks, image, &TiePointPlan::Block::image);
}

TEST(TiePointPlan, TakesBlocksThatSeveralImagesSee) {
    // Three in a row, each half on the next one, and one that lies alone.
    const std::vector<PlannedImage> images{imageAt(1, {0, 0, 800, 400}), imageAt(2, {400, 0, 1200, 400}),
                                           imageAt(3, {800, 0, 1600, 400}), imageAt(4, {3000, 0, 3800, 400})};
    const auto blocks = blocksOf(images, {.blockSize = 100, .blockCount = 9});
    EXPECT_GT(countOf(blocks, 1), 4);
    EXPECT_GT(countOf(blocks, 2), 0);
    EXPECT_EQ(countOf(blocks, 4), 0);
    for (const TiePointPlan::Block& block : blocks) {
        EXPECT_EQ(block.images[0], block.image);
        EXPECT_GT(block.images.size(), 1u);
        EXPECT_EQ(block.columns, 100);
        for (const int32_t id : block.images) {
            // Ids start at 1 in the order of the list, so id - 1 is the index.
            const Box2 common = extentOf(images[static_cast<size_t>(id - 1)].footprint).intersection(block.extent);
            EXPECT_GT(common.width() * common.height(), 50);
        }
    }
    // Image 1 is reported after each of its blocks, so with two reports being enough, the second
    // block is its last.
    EXPECT_EQ(countOf(blocksOf(images, {.blockSize = 100, .enoughMatched = 2}, {1}), 1), 2);
    // The polygon covers all four images, whose far corner is at 3800, 400, so nothing is left to
    // take.
    EXPECT_TRUE(blocksOf(images, {.blockSize = 100, .mask = {{}, polygonOf({-50, -50, 4000, 500})}}).empty());
    EXPECT_THROW(blocksOf(images, {.blockSize = 0}), std::exception);
    std::vector<PlannedImage> unknown = images;
    for (PlannedImage& image : unknown) image.cellSize = 0;
    EXPECT_THROW(blocksOf(unknown, {}), std::exception);
    EXPECT_TRUE(blocksOf({}, {}).empty());
}

TEST(TiePointPlan, ComparesWholeImagesOnce) {
    std::vector<PlannedImage> images;
    for (int32_t i = 0; i < 40; ++i) {
        // Images are 100 wide and start 30 apart, so one overlaps the next three, at 30, 60 and
        // 90, but not the fourth at 120.
        images.push_back(imageAt(i + 1, {i * 30.0, 0, i * 30.0 + 100, 80}));
        images.back().camera = i % 2 ? "A" : "B";
    }
    std::set<std::pair<int32_t, int32_t>> pairs;
    for (const auto& block : blocksOf(images, {.blockCount = 1, .pairsOnce = true}))
        for (const int32_t id : block.images)
            if (id != block.image) {
                // The lower id goes first, so a pair met from either side gives the same key and a
                // repeated pair fails to insert.
                EXPECT_TRUE(pairs.insert(std::minmax(id, block.image)).second);
            }
    for (int32_t i = 1; i < 38; ++i)
        for (int32_t k = i + 1; k < i + 4; ++k) EXPECT_TRUE(pairs.contains({i, k}));
    EXPECT_TRUE(pairs.contains({1, 13}));  // the sixth of its own camera behind it
    // Odd ids share a camera: behind image 1 come 3, 5, 7, 9, 11 and 13. Image 14 has the other
    // camera and starts at 390, far behind the end of image 1 at 100.
    EXPECT_FALSE(pairs.contains({1, 14}));

    // Similarity decides alone when nothing else can be trusted.
    const auto alike = blocksOf(images, {.blockCount = 1,
                                         .pairsOnce = true,
                                         .methods = {.chosenMethods = PairMethods::similarity, .callersChoice = {}},
                                         .likeness = {{{3, 30}, 0.5}, {{4, 40}, 0.1}}});
    ASSERT_EQ(alike.size(), 2u);
    EXPECT_EQ(alike[0].images, (std::vector<int32_t>{3, 30}));
}

// The reference has tiles that reach beyond the images, larger and smaller than the blocks. All tiles that images see
// are compared.
TEST(ControlPointPlan, TakesBlocksOfAllTilesThatImagesSee) {
    const Box2 images{0, 0, 1000, 1000};
    for (const double side : {400.0, 130.0}) {
        std::vector<Shape> tiles;
        for (double x = -1200; x < 2000; x += side)
            for (double y = -1200; y < 2000; y += side) tiles.push_back(polygonOf({x, y, x + side, y + side}));
        ControlPointPlan plan({polygonOf(images)}, {1}, tiles, true, {.blockSize = 100});
        std::set<size_t> taken;
        for (ControlPointPlan::Block block; plan.nextBlock(block);) taken.insert(block.reference);
        for (size_t i = 0; i < tiles.size(); ++i) {
            const Box2 common = extentOf(tiles[i]).intersection(images);
            // With a side of 400, 3 by 3 tiles pass this test. With 130 it is 8 by 8, where the
            // outer ones, from -30 to 100 and from 880 to 1010, hang over the edge.
            if (std::min(common.width(), common.height()) > 50) {
                EXPECT_TRUE(taken.contains(i)) << side << ", tile " << i;
            }
            if (common.isEmpty()) {
                EXPECT_FALSE(taken.contains(i)) << side << ", tile " << i;
            }
        }
    }
}

}  // namespace
}  // namespace vexa
