/*
 * Checks which blocks of a Web Mercator map blocksShowing finds for areas of a source in degrees.
 * Both tests build a MapWay between the two grids, pass it areas in source cells and judge the
 * list by bounds on its pixels. The first also looks for known places in the blocks, the second
 * limits their number.
 */
#include "pixel/shown_blocks.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace vexa {

// A map centred on the Pacific shows images in degrees on both sides of the date line.
TEST(ShownBlocks, LieOnBothSidesOfTheDateLineAndOnlyWhereImagesAre) {
    const GridGeometry degrees{-180, 90, 0.001, 0.001, 360'000, 180'000};
    const GridGeometry map{18'000'000, 0, 100, 100, 60'000, 60'000};
    const MapWay way(degrees, SpatialReference::fromCode(4326), nullptr, SpatialReference::fromCode(3857));
    // Column 355,000 is longitude -180 + 355 = 175 and column 20,000 is -160, which this map shows
    // as 200, beyond the date line at 20,037,508 m.
    const Box2 zealand{355'000, 130'000, 355'100, 130'100}, pacific{20'000, 110'000, 20'100, 110'100};
    const std::vector<CellWindow> blocks = blocksShowing(way, map, {zealand, pacific});
    for (const Coord place : {Coord{19'486'477, -4'873'211}, Coord{22'269'464, -2'278'955}}) {  // their middles
        const Coord pixel = map.cellsAt(place);
        EXPECT_TRUE(std::ranges::any_of(blocks, [&](const CellWindow& block) {
            return block.intersection({int64_t(pixel.x), int64_t(pixel.y), 1, 1}).columns > 0;
        }));
    }
    int64_t pixels = 0;
    for (const CellWindow& block : blocks) pixels += block.columns * block.rows;
    // The limit is 7.2 of 3.6 billion pixels; blocks that overlap count twice.
    EXPECT_LT(pixels, map.cellCount() / 500);
}

// Finding them mustn't take longer than to read a sample of their pixels.
TEST(ShownBlocks, AreFewOnMapsOfTheWholeEarth) {
    const GridGeometry degrees{-180, 90, 0.0001, 0.0001, 3'600'000, 1'800'000};
    const GridGeometry map{-20'037'508, 20'037'508, 12, 12, 3'339'584, 3'339'584};
    const MapWay way(degrees, SpatialReference::fromCode(4326), nullptr, SpatialReference::fromCode(3857));
    std::vector<Box2> images;
    for (int i = 0; i < 400; ++i) {
        // Images of 6 by 4 degrees start every 17 degrees of longitude and every 7 of latitude.
        const double x = 100'000 + i % 20 * 170'000, y = 200'000 + i / 20 * 70'000;
        images.push_back({x, y, x + 60'000, y + 40'000});
    }
    const std::vector<CellWindow> blocks = blocksShowing(way, map, images);
    EXPECT_LT(blocks.size(), 40'000u);
    int64_t pixels = 0;
    for (const CellWindow& block : blocks) pixels += block.columns * block.rows;
    EXPECT_LT(pixels, map.cellCount() / 5) << "the images cover a seventh of the map";
}

}  // namespace vexa
