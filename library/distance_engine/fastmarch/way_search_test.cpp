/*
 * Checks the search for the best crossing against a plain scalar calculation, for many
 * combinations of horizontal and vertical laws and both directions of travel. Random rasters
 * supply the ground, and each round places a segment of two front cells near a random target. The
 * price is worked out again from the rasters, without the arrays of the search, and the lowest of
 * many even crossings is the yardstick for the result.
 */
#include "distance_engine/fastmarch/way_search.h"

#include "distance_engine/fastmarch/test_march.h"
#include "distance_engine/frame/factor_builder.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vexa::fmm {
namespace {

// Compares random ways over rough ground with the best of 1001 even crossings, each priced separately.
TEST(WaySearch, FindsTheBestCrossing) {
    for (int horizontal = 0; horizontal <= 4; ++horizontal)
        for (const int vertical : {0, 1, 2, 3, 5, 6, 7, 11, 12})
            for (const bool towardsSource : {false, true}) {
                SCOPED_TRACE(testing::Message() << horizontal << ' ' << vertical << ' ' << towardsSource);
                // No sources are needed, because the test writes the values of the front cells
                // itself.
                DistanceCase request = marchCase(20, 20, {});
                const Box& raster = request.settings.raster;
                request.bind(Input::cost, roughRaster(raster, 1, 0.5, 2));
                request.bind(Input::surface, roughRaster(raster, 2, 0, 0.5));
                // About one cell in seven gets a negative value and so has no direction.
                request.bind(Input::horizontal, roughRaster(raster, 3, -60, 360));
                request.bind(Input::vertical, roughRaster(raster, 4, 0, 0.5));
                request.settings.defaultCharacteristics.towardsSource = towardsSource;
                request.settings.horizontalFactor = CreateHorizontalFactor(
                    {.kind = horizontal, .zero = 1, .cutAngle = 100, .side = 2, .coefficient = 0.005});
                request.settings.verticalFactor = CreateVerticalFactor(
                    {.kind = vertical, .zero = 1, .coefficient = 0.005, .low = -20, .hi = 20, .cosPow = 1, .secPow = 1},
                    1);
                DistanceResults unused;
                MemoryHost host(request, unused);
                Tiles tiles(request.settings, host, raster);
                CreateEngineBlock(tiles);
                const std::uint32_t source = tiles.sources.numberOf(1);
                // The constructor picks the functions for the laws, so the factors must be set
                // before.
                WaySearch search(tiles);

                std::mt19937 random(5);
                int good = 0, all = 0;
                while (all < 100) {
                    // Offsets run from -2 to 2, and `toB` is one step further, at most 3 away.
                    // With targets from 5 to 14, all cells stay within 2 to 17 of the 20 by 20
                    // raster.
                    const Offset toA{static_cast<int>(random() % 5) - 2, static_cast<int>(random() % 5) - 2};
                    const Direction along = random() % 8;
                    const Offset toB = toA + offsetTo(along);
                    // Skips segments in line with the target, such as (1, 1) and (2, 2), and those
                    // that have the target as an end.
                    if (toA.columns * toB.rows == toA.rows * toB.columns) continue;
                    const CellIndex target = tiles.indexOf(5 + random() % 10, 5 + random() % 10);
                    const CellIndex a = target + toA.rows * tiles.stride() + toA.columns, b = a + tiles.steps()[along];
                    tiles.cells[a].value = random() / 0x1p32;
                    tiles.cells[b].value = random() / 0x1p32;
                    // The search reads the cost multiplier and the direction of travel through the
                    // source of `a`.
                    tiles.cells[a].source = tiles.cells[b].source = source;

                    const auto price = [&](double t) {
                        const auto mix = [t](double atA, double atB) { return atA + t * (atB - atA); };
                        const double east = mix(toA.columns, toB.columns), north = -mix(toA.rows, toB.rows);
                        const double run = std::hypot(east, north);
                        // The surface affects only the length, and the vertical raster only the
                        // slope. Different random values in the two reveal a mix-up.
                        const double up = mix(tiles.surface[a], tiles.surface[b]) - tiles.surface[target];
                        const double rise = tiles.vertical[target] - mix(tiles.vertical[a], tiles.vertical[b]);
                        // The vector and the rise are taken the other way round than in the
                        // search, so the sign is opposite as well.
                        const double sign = towardsSource ? -1 : 1;
                        const double azimuth = std::atan2(-sign * east, -sign * north) * degreesPerRadian;
                        const double byAngle = std::visit(
                            [&](const auto& law) {
                                return EvaluateHorizontalFactor(law, tiles.horizontal[target],
                                                                std::fmod(azimuth + 360, 360));
                            },
                            request.settings.horizontalFactor);
                        const double bySlope = std::visit([&](const auto& law) { return law(sign * rise, run); },
                                                          request.settings.verticalFactor);
                        return mix(tiles.cells[a].value, tiles.cells[b].value) +
                               tiles.cells[target].cost * std::hypot(run, up) * byAngle * bySlope;
                    };
                    double best = impossible;
                    bool seen = false;  // whether one of the first samples has a finite price
                    for (int i = 0; i <= 1000; ++i) best = std::min(best, price(i / 1000.0));
                    // If all eight first samples are infinite, the search closes in on t = 0 and
                    // may miss a finite stretch elsewhere. Only then may it return no way although
                    // one exists.
                    for (int i = 0; i < 8; ++i) seen |= price(i / 7.0 * (1 - 1e-15)) < impossible;

                    const Way way{target, a, b, toA, toB, along, 0};
                    Crossing found;
                    bool warned = false;
                    search.UpdateFromTwoPoints({&way, 1}, &found, warned);
                    // The search may find a minimum at a jump between the even crossings.
                    ASSERT_GE(found.value, best * 0.995);
                    ASSERT_TRUE(found.value < impossible || !seen);
                    // The equality accepts ways that are impossible in both calculations, where
                    // the product with the tolerance couldn't be lower.
                    good += found.value == best || found.value < best * (horizontal + vertical == 0 ? 1.0001 : 1.02);
                    ++all;
                }
                // Factors can make the price jump or give it several minima, and the search may
                // settle in the wrong one. One way in ten may therefore miss the tolerance, but
                // none if both kinds are 0.
                EXPECT_GE(good, horizontal + vertical == 0 ? all : all * 0.9);
            }
}

}  // namespace
}  // namespace vexa::fmm
