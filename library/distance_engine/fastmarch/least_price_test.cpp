/*
 * Compares the bound with the result of the real search for many combinations of horizontal and
 * vertical laws. Each combination gets its own raster and tiles; random segments near random
 * targets then receive random end values, and both calculations run on the same way. A count of
 * useful bounds keeps a bound that is merely low from passing.
 */
#include "distance_engine/fastmarch/least_price.h"

#include "distance_engine/fastmarch/test_march.h"
#include "distance_engine/fastmarch/way_search.h"
#include "distance_engine/frame/factor_builder.h"

#include <gtest/gtest.h>

namespace vexa::fmm {
namespace {

// Random ways over rough ground, for all laws and shapes of the front: the search must never find a value below the
// bound. The bound must also exclude a useful share of the ways.
TEST(LeastPrice, IsNeverUndercut) {
    for (int horizontal = 0; horizontal <= 4; ++horizontal)
        for (int vertical = 0; vertical <= 12; ++vertical) {
            if (vertical == 3 || vertical == 4)  // a table from a file, and an inverse law with a pole
                continue;
            SCOPED_TRACE(testing::Message() << horizontal << ' ' << vertical);
            DistanceCase request = marchCase(40, 40, {});
            const Box& raster = request.settings.raster;
            request.bind(Input::horizontal, roughRaster(raster, 1, -60, 360));
            request.bind(Input::vertical, roughRaster(raster, 2, 0, 1));
            request.bind(Input::cost, roughRaster(raster, 3, 0.5, 2));
            request.settings.horizontalFactor = CreateHorizontalFactor(
                {.kind = horizontal, .zero = 1.5, .cutAngle = 150, .side = 0.5, .coefficient = -0.005});
            request.settings.verticalFactor = CreateVerticalFactor(
                {.kind = vertical, .zero = 1, .coefficient = 0.005, .low = -60, .hi = 70, .cosPow = 1, .secPow = 1}, 1);
            DistanceResults unused;
            MemoryHost host(request, unused);
            Tiles tiles(request.settings, host, raster);
            CreateEngineBlock(tiles);
            const std::uint32_t source = tiles.sources.numberOf(1);
            // The constructor reads the laws and checks which direction layers the tiles have, so
            // the tiles must be set up before this.
            const LeastPrice leastPrice(tiles);
            WaySearch search(tiles);

            // The fixed seed gives every combination the same ways and end values, so a failure
            // can be repeated.
            std::mt19937 random(4);
            int useful = 0;
            for (int i = 0; i < 2000; ++i) {
                // Targets lie in columns and rows 10 to 29 and segments at most 4 cells away, so
                // all cells stay within the raster of 40 by 40.
                const CellIndex target = tiles.indexOf(10 + random() % 20, 10 + random() % 20);
                const Offset toA{static_cast<int>(random() % 7) - 3, static_cast<int>(random() % 7) - 3};
                const Direction along = random() % 8;
                const Offset toB = toA + offsetTo(along);
                // This also skips segments that start or end at the target itself, where a length
                // would be 0.
                if (toA.columns * toB.rows == toA.rows * toB.columns)  // the segment's line passes through the target
                    continue;
                const auto cellAt = [&](const Offset& to) { return target + to.rows * tiles.stride() + to.columns; };
                Way way{target, cellAt(toA), cellAt(toB), toA, toB, along, 0};
                tiles.cells[way.a] = {random() / 0x1p31, 1, source};
                tiles.cells[way.b] = {random() / 0x1p31, 1, source};
                // With this limit the cheap first bound doesn't cut the calculation short, so the
                // full formula is tested.
                const double least = leastPrice(way, impossible);
                Crossing found;
                bool warned = false;
                search.UpdateFromTwoPoints({&way, 1}, &found, warned);
                ASSERT_LE(least, found.value);
                // A bound counts only if it exceeds the lower end value, which would be a trivial
                // bound.
                useful += least > std::min(tiles.cells[way.a].value, tiles.cells[way.b].value);
            }
            EXPECT_GT(useful, 1000);
        }
}

}  // namespace
}  // namespace vexa::fmm
