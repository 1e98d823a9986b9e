/*
 * Lays square in-memory tiles side by side in one UTM grid, has firstTiles join them for a grid in
 * another reference, and compares the levels of the joint shape.
 */
#include "mosaic/common_grid.h"

#include "platform/raster_core/memory_source.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// Without the levels, a single small tile at the edge would have all others read cell by cell.
TEST(CommonGrid, HasTheLevelsOfTilesThatNeedThem) {
    const SpatialReference utm = SpatialReference::fromText("EPSG:32633"),
                           europe = SpatialReference::fromText("EPSG:3035");
    using Levels = std::vector<double>;
    // Each pair is a tile's side in cells and its levels.
    const auto joined = [&](std::initializer_list<std::pair<int32_t, Levels>> tiles) {
        std::vector<SourceBands> images;
        for (const auto& [side, levels] : tiles) {
            const GridGeometry grid{
                500000 + 10'000.0 * static_cast<double>(images.size()), 5500000, 10, 10, side, side};
            images.push_back({std::make_shared<MemorySource>(SourceShape{grid, utm, {{PT_U8}}, levels}), 1, 1});
        }
        // value() throws when firstTiles gives no joint shape, which fails the test.
        return firstTiles({4500000, 3000000, 10, 10, 5000, 5000}, europe, images).shape.value().levels;
    };
    EXPECT_EQ(joined({{1000, {2, 4}}, {100, {}}, {600, {2}}}), (Levels{2, 4}));
    EXPECT_EQ(joined({{100, {}}, {100, {2}}}), (Levels{2}));
    // A tile of 1000 cells without levels leaves the joint shape without any, whereas one of 100
    // cells doesn't.
    EXPECT_EQ(joined({{1000, {2, 4}}, {1000, {}}}), Levels());
}

}  // namespace
}  // namespace vexa
