/*
 * Checks network distance from the outside: each test builds a request, runs it in memory and
 * compares the result bands. Expected values come from closed formulas, from short rows worked out
 * by hand, or from a slow independent search that prices moves with its own arithmetic. Other
 * tests compare two runs that must agree, such as a raster cut into blocks against the whole one,
 * or a turned raster against the original. The random cases are built from fixed seeds, so a
 * failure can be repeated.
 */
#include "distance_engine/frame/factor_builder.h"
#include "distance_engine/frame/memory_run.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace vexa::fmm {
namespace {

// Tests that set nothing else rely on the defaults: square cells of size 1, and a cost of 1 where
// no cost raster is bound.
DistanceCase networkCase(int width, int height) {
    DistanceCase request;
    request.settings.raster = {0, 0, width, height};
    request.settings.networkDistance = true;
    return request;
}

// The keys are pairs of column and row, in that order. Cells that aren't listed stay invalid, so
// an id of 0 would still be a source. Destinations are made with it too.
MemoryRaster sourcesAt(const Box& raster, const std::map<std::pair<int, int>, double>& ids) {
    MemoryRaster sources{std::vector<double>(raster.cells()), std::vector<std::uint8_t>(raster.cells())};
    for (const auto& [cell, id] : ids) {
        sources.values[raster.at(cell.first, cell.second)] = id;
        sources.validity[raster.at(cell.first, cell.second)] = true;
    }
    return sources;
}

// Random numbers with few bits, so that sums and differences are exact. One of every `holes` cells has no data.
MemoryRaster randomRaster(const Box& raster, std::mt19937& random, double low, double high, int holes = 0) {
    MemoryRaster made{std::vector<double>(raster.cells()), std::vector<std::uint8_t>(raster.cells(), 1)};
    for (std::int64_t i = 0; i < raster.cells(); ++i) {
        // Dividing by 2 to the power of 32 gives a number below 1, so `high` itself is not
        // reached: from 1 to 9 there are 32 steps of a quarter, and the largest value is 8.75.
        made.values[i] = low + std::floor((high - low) * 4 * (random() / 0x1p32)) / 4;
        // Without holes no second number is drawn, so changing `holes` also changes the values
        // that follow in the sequence.
        made.validity[i] = holes == 0 || random() % holes != 0;
    }
    return made;
}

// A case with everything: costs, a surface, both factors, missing cells, and three sources.
DistanceCase randomCase(int width, int height, unsigned seed, const HorizontalFactor& horizontal,
                        const VerticalFactor& vertical) {
    // All rasters draw from one generator, so reordering the lines that bind them produces
    // different cases for the same seed.
    DistanceCase request = networkCase(width, height);
    const Box& raster = request.settings.raster;
    std::mt19937 random(seed);
    request.bind(Input::source,
                 sourcesAt(raster, {{{width / 2, height / 2}, 1}, {{1, height - 2}, 2}, {{width - 3, 0}, 3}}));
    // Of the random rasters only the costs have holes. `leastCosts` checks no other raster for
    // missing cells, so holes elsewhere would make it disagree with the engine.
    request.bind(Input::cost, randomRaster(raster, random, 1, 9, 12));
    request.bind(Input::surface, randomRaster(raster, random, 0, 3));
    request.bind(Input::horizontal, randomRaster(raster, random, 0, 360));
    request.bind(Input::vertical, randomRaster(raster, random, 0, 2));
    request.settings.horizontalFactor = horizontal;
    request.settings.verticalFactor = vertical;
    return request;
}

// The parameters differ from law to law, so that a mix-up between the laws shows in the results.
const HorizontalFactor horizontalLaws[] = {HfNone{}, HfBinary{2, 135}, HfForward{0.5, 1.5}, HfLinear{0.5, 170, 0.01},
                                           HfInverseLinear{2, 180, 0.01}};
// The same parameters serve all kinds. The limits of -60 and 55 are unequal, which makes a rise
// distinguishable from a fall of the same size.
VerticalFactor verticalLaw(int kind) {
    return CreateVerticalFactor(
        {.kind = kind, .zero = 1, .coefficient = 0.005, .low = -60, .hi = 55, .cosPow = 1, .secPow = 1.5}, 1);
}

// The expected costs: repeats every move until nothing changes (Bellman-Ford), with the cost of a move written out.
std::vector<double> leastCosts(const DistanceCase& request) {
    const Box& raster = request.settings.raster;
    const auto value = [&](Input input, std::int64_t cell) { return request.inputs.at(input).values[cell]; };
    const auto price = [&](int column, int row, Direction d) {
        const std::int64_t a = raster.at(column, row), b = raster.at(column + columnStep[d], row + rowStep[d]);
        // Only the default characteristics are consulted, so this reference doesn't cover sources
        // with characteristics of their own.
        const bool reversed = request.settings.defaultCharacteristics.towardsSource;
        const double east = columnStep[d] * request.settings.cellWidth,
                     south = rowStep[d] * request.settings.cellHeight;
        const double length = std::hypot(east, south);
        // Rows count downwards, hence the minus before `south`. The added 360 keeps the remainder
        // from being negative, and 540 also turns the direction round: a move to the east has an
        // azimuth of 90, or of 630 - 360 = 270 when movement is towards the source.
        const double azimuth = std::fmod(std::atan2(east, -south) * degreesPerRadian + (reversed ? 540 : 360), 360);
        const double rise = value(Input::vertical, b) - value(Input::vertical, a);
        // Each end of the move is weighted with its own horizontal direction, and the two results
        // are averaged below. The vertical factor, in contrast, applies once to the whole move.
        const auto weighted = [&](std::int64_t cell) {
            return std::visit(
                [&](const auto& law) {
                    return value(Input::cost, cell) *
                           EvaluateHorizontalFactor(law, value(Input::horizontal, cell), azimuth);
                },
                request.settings.horizontalFactor);
        };
        // Movement towards the source climbs where the search descends, so the rise changes its
        // sign. The law gets the flat length, while the price uses the length along the surface.
        const double steepness = std::visit([&](const auto& law) { return law(reversed ? -rise : rise, length); },
                                            request.settings.verticalFactor);
        const double way = std::hypot(length, value(Input::surface, b) - value(Input::surface, a));
        return (weighted(a) + weighted(b)) / 2 * steepness * way;
    };
    std::vector<double> least(raster.cells(), notReached);
    // A source on a cell without a cost isn't started from, and no offer can reach such a cell
    // later, so its value stays at `notReached`.
    for (std::int64_t i = 0; i < raster.cells(); ++i)
        if (request.inputs.at(Input::source).validity[i] && request.inputs.at(Input::cost).validity[i]) least[i] = 0;
    for (bool changed = true; changed;) {
        changed = false;
        for (int row = 0; row < raster.height; ++row)
            for (int column = 0; column < raster.width; ++column)
                for (Direction d = 0; d < directions && least[raster.at(column, row)] < notReached; ++d) {
                    // The raster has hard edges here, so this reference can't be used with
                    // `wrapAround`.
                    if (!raster.contains(column + columnStep[d], row + rowStep[d])) continue;
                    const std::int64_t to = raster.at(column + columnStep[d], row + rowStep[d]);
                    const double offer = least[raster.at(column, row)] + price(column, row, d);
                    // The margin demands a real improvement. Without it, rounding could keep the
                    // passes going over differences that mean nothing.
                    if (request.inputs.at(Input::cost).validity[to] && offer < least[to] * (1 - 1e-12)) {
                        least[to] = offer;
                        changed = true;
                    }
                }
    }
    return least;
}

TEST(NetworkDistance, UniformCostGivesTheOctileDistance) {
    DistanceCase request = networkCase(40, 30);
    request.settings.cellWidth = request.settings.cellHeight = 10;
    request.bind(Input::source, sourcesAt(request.settings.raster, {{{7, 12}, 1}}));
    const DistanceResults results = runDistance(request);
    for (int row = 0; row < 30; ++row)
        for (int column = 0; column < 40; ++column) {
            // A path takes diagonal moves for the shorter offset and straight ones for the rest.
            // For an offset of 3 columns and 4 rows this gives 10 * (4 + 0.4142 * 3), about 52.43.
            const auto [shorter, longer] = std::minmax({std::abs(column - 7), std::abs(row - 12)});
            EXPECT_NEAR(results.distance()[row * 40 + column], 10 * (longer + (std::sqrt(2) - 1) * shorter), 1e-4);
        }
}

TEST(NetworkDistance, GoesRoundTheWorld) {
    DistanceCase request = networkCase(40, 10);
    request.settings.wrapAround = true;
    request.bind(Input::source, sourcesAt(request.settings.raster, {{{3, 4}, 1}}));
    request.settings.tileWidth = request.settings.tileHeight = 8;
    // Neither 13 nor 38 divides the 40 columns, and 3 doesn't divide the 10 rows, so these cuts
    // don't fit the raster evenly. The result must not depend on that.
    for (const BlockCut& cut : {BlockCut{}, BlockCut{40, 3}, BlockCut{13, 10}, BlockCut{38, 10}}) {
        const DistanceResults results = runDistance(request, cut);
        for (int row = 0; row < 10; ++row)
            for (int column = 0; column < 40; ++column) {
                // Going west from column 3 over the seam takes 3 + 40 - column moves: column 39 is
                // 4 moves away, not 36.
                const int across = std::min(std::abs(column - 3), 43 - column), down = std::abs(row - 4);
                EXPECT_NEAR(results.distance()[row * 40 + column],
                            std::max(across, down) + (std::sqrt(2) - 1) * std::min(across, down), 1e-4)
                    << column << ", " << row << " in blocks of " << cut.width << " x " << cut.height;
            }
    }
}

TEST(NetworkDistance, SourcesAcrossTheSeamLieOnTheRaster) {
    DistanceCase request = networkCase(8, 1);
    request.settings.wrapAround = true;
    request.settings.outputs.sourceLocation = true;
    request.bind(Input::source, sourcesAt(request.settings.raster, {{{7, 0}, 1}}));
    // Band 1 holds the column of the source. Cells on the left are reached over the seam, where
    // the source appears at column -1, but the result must name column 7.
    for (const int width : {8, 3})
        EXPECT_EQ(runDistance(request, {.width = width}).bands.at(Output::sourceLocation)[1], std::vector(8, 7.0));
}

TEST(NetworkDistance, DirectionsGoTheShorterWayRoundTheWorld) {
    for (const int column : {6, 7}) {  // the margin contains a copy of the last column
        DistanceCase request = networkCase(8, 1);
        request.settings.wrapAround = true;
        request.settings.outputs.globalDirection = true;
        request.bind(Input::source, sourcesAt(request.settings.raster, {{{column, 0}, 1}}));
        const std::vector<double> direction = runDistance(request).bands.at(Output::globalDirection)[0];
        // Column 1 reaches column 6 in three moves to the west, against five to the east; column 7
        // is even nearer that way. Column 5 lies just before both sources and looks east.
        EXPECT_EQ(direction[1], 270) << column;
        EXPECT_EQ(direction[5], 90) << column;
    }
}

// The only entrance to the upper block lies beside the seam, and is used when most of the block's tiles haven't been
// read again yet.
TEST(NetworkDistance, ReachesUnreadTilesAcrossTheSeam) {
    DistanceCase request = networkCase(40, 8);
    const Box& raster = request.settings.raster;
    request.settings.wrapAround = true;
    request.settings.tileWidth = 8;
    request.settings.tileHeight = 1;
    request.bind(Input::source, sourcesAt(raster, {{{1, 7}, 1}}));
    MemoryRaster cost{std::vector<double>(raster.cells(), 1), std::vector<std::uint8_t>(raster.cells(), 1)};
    // Row 3 is a wall with a single gap at column 1. With blocks of 4 rows it is the last row of
    // the upper block, while the source lies in the lower one.
    for (int column = 0; column < 40; ++column) cost.validity[raster.at(column, 3)] = column == 1;
    request.bind(Input::cost, cost);
    // The uncut run is the reference. The comparison is exact, so the order in which blocks are
    // processed may not leave even a rounding difference.
    EXPECT_EQ(runDistance(request, {40, 4}).distance(), runDistance(request).distance());
}

TEST(NetworkDistance, IsTheLeastCostForEveryPairOfFactors) {
    unsigned seed = 1;
    for (const HorizontalFactor& horizontal : horizontalLaws)
        for (const int kind : {0, 1, 2, 3, 5, 6, 7, 11, 12})
            for (const bool towardsSource : {false, true}) {
                // The seed grows before its first use, so the runs from the source have even seeds
                // and those towards it have odd ones. Through the parity below, the former get
                // cells 1.75 high and the latter square cells.
                DistanceCase request = randomCase(17, 13, ++seed, horizontal, verticalLaw(kind));
                request.settings.defaultCharacteristics.towardsSource = towardsSource;
                request.settings.cellHeight = seed % 2 ? 1 : 1.75;
                const std::vector<double> expected = leastCosts(request);
                const DistanceResults results = runDistance(request);
                for (std::size_t i = 0; i < expected.size(); ++i) {
                    const double found = results.distance()[i];
                    // The two sides mark unreached cells with different constants, so these have
                    // to be told apart before numbers are compared.
                    if (expected[i] == notReached)
                        ASSERT_EQ(found, DistanceResults::noData) << "cell " << i << ", seed " << seed;
                    else ASSERT_NEAR(found, expected[i], 2e-7 * expected[i]) << "cell " << i << ", seed " << seed;
                }
            }
}

TEST(NetworkDistance, IsTheSameHoweverTheRasterIsCut) {
    DistanceCase request = randomCase(90, 70, 5, HfForward{1, 2}, verticalLaw(5));
    request.settings.outputs.backlink = true;
    // This run has to come before the changes below, so that the reference uses the default tiles
    // and memory budget.
    const DistanceResults whole = runDistance(request);
    request.settings.tileWidth = request.settings.tileHeight = 16;
    request.settings.memoryBudget = 1;  // keeps all cells in scratch files
    for (const BlockCut& cut : {BlockCut{}, BlockCut{31, 24}, BlockCut{20, 70}, BlockCut{7, 5, 4}}) {
        const DistanceResults results = runDistance(request, cut);
        EXPECT_EQ(results.distance(), whole.distance()) << cut.width << " x " << cut.height;
    }
}

TEST(NetworkDistance, BackLinksLeadToTheSource) {
    DistanceCase request = randomCase(50, 40, 9, HfNone{}, VfNone{});
    request.settings.outputs = {.allocation = true,
                                .globalDirection = true,
                                .sourceLocation = true,
                                .backlink = true,
                                .localDirectionAsBand = true};
    request.settings.cellHeight = 2;
    // The table must have the cell size of the request, 1 by 2, or the diagonal azimuths won't
    // match.
    const MoveTable moves(1, 2);
    const DistanceResults results = runDistance(request, {23, 40});
    const Box& raster = request.settings.raster;
    const auto band = [&](Output output, int b, std::int64_t i) { return results.bands.at(output)[b][i]; };
    for (int row = 0; row < raster.height; ++row)
        for (int column = 0; column < raster.width; ++column) {
            const std::int64_t start = raster.at(column, row);
            if (results.distance()[start] == DistanceResults::noData) continue;
            int c = column, r = row;
            // A back link is a direction plus 1, and 0 marks a source, where the walk ends.
            for (std::int64_t i = start; band(Output::backlink, 0, i) != 0; i = raster.at(c, r)) {
                const Direction back = static_cast<int>(band(Output::backlink, 0, i)) - 1;
                // Band 1 of the distance holds the local direction. Direction 6 leads north, which
                // is reported as 360 because 0 is left for cells that are sources.
                EXPECT_EQ(band(Output::distance, 1, i), back == 6 ? 360 : static_cast<float>(moves.azimuth[back]));
                c += columnStep[back];
                r += rowStep[back];
                // The strict decrease rules out cycles. It has to be an assertion that stops the
                // test, as a loop in the links would otherwise keep the walk going forever.
                ASSERT_LT(results.distance()[raster.at(c, r)], results.distance()[i]);
            }
            EXPECT_EQ(results.distance()[raster.at(c, r)], 0);
            EXPECT_EQ(band(Output::sourceLocation, 0, start), r);
            EXPECT_EQ(band(Output::sourceLocation, 1, start), c);
            EXPECT_EQ(band(Output::allocation, 0, start), request.inputs.at(Input::source).values[raster.at(c, r)]);
            // The factor 2 is the cell height. A source 3 columns to the right and 1 row up lies
            // at atan2(3, 2), about 56.3 degrees, which rounds to 56.
            const double towards = std::atan2(c - column, 2 * (row - r)) * degreesPerRadian;
            const double rounded = std::round(towards < 0 ? towards + 360 : towards);
            EXPECT_EQ(band(Output::globalDirection, 0, start), start == raster.at(c, r) ? 0
                                                               : rounded == 0           ? 360
                                                                                        : rounded);
        }
}

TEST(NetworkDistance, TurnsWithItsInputs) {
    DistanceCase request = randomCase(30, 20, 3, HfLinear{0.5, 170, 0.015625}, verticalLaw(2));
    DistanceCase turned = request;
    // Only the raster's size is swapped, not the cell width and height, so the test needs square
    // cells.
    const Box from = request.settings.raster, to{0, 0, from.height, from.width};
    turned.settings.raster = to;
    const auto turn = [&](const auto& values) {  // clockwise
        auto result = values;
        for (int row = 0; row < from.height; ++row)
            for (int column = 0; column < from.width; ++column)
                result[to.at(from.height - 1 - row, column)] = values[from.at(column, row)];
        return result;
    };
    for (auto& [input, raster] : turned.inputs) {
        // Both vectors are indexed for each cell, so every input needs a validity vector of full
        // size; the empty one that other tests pass wouldn't do.
        raster = {turn(raster.values), turn(raster.validity)};
        // This raster holds compass directions, so its values turn along with the cells: 300
        // becomes 390 - 360 = 30.
        if (input == Input::horizontal)
            for (double& direction : raster.values) direction = std::fmod(direction + 90, 360);
    }
    for (const bool network : {true, false}) {  // also for fast marching
        request.settings.networkDistance = turned.settings.networkDistance = network;
        // Exact equality is possible because the inputs have few bits. It also demands that sums
        // don't depend on the order in which directions are visited.
        EXPECT_EQ(runDistance(turned).distance(), turn(runDistance(request).distance())) << network;
    }
}

TEST(NetworkDistance, SourcesShapeTheirCosts) {
    // A row of cells with the costs 1, 1 and 3, so the moves between them cost 1 and 2.
    const SourceCharacteristicsEntry grows{.resistanceRate = 0.5},
        growsTowards{.resistanceRate = 0.5, .towardsSource = true};
    const double none = DistanceResults::noData;
    // The second case is 5, then 5 + 2 * 1 = 7, then 7 + 2 * 2 = 11. A multiplier of 0 makes moves
    // impossible, not free, and a start cost above the capacity removes even the source cell.
    const struct {
        SourceCharacteristicsEntry source;
        std::vector<double> expected;
    } cases[] = {
        {{}, {0, 1, 3}},
        {{.costMultiplier = 2, .startCost = 5}, {5, 7, 11}},
        {grows, {0, 1, 4}},
        {growsTowards, {0, 1, 3.5}},
        {{.capacity = 1}, {0, 1, none}},  // the limit itself can be reached
        {{.costMultiplier = 0}, {0, none, none}},
        {{.startCost = 2, .capacity = 1}, {none, none, none}},
    };
    for (const auto& c : cases) {
        DistanceCase request = networkCase(3, 1);
        request.bind(Input::source, sourcesAt(request.settings.raster, {{{0, 0}, 7}}));
        request.bind(Input::cost, {{1, 1, 3}, {}});
        // Characteristics are looked up by the id of the source, so the key must equal the 7 in
        // the source raster.
        request.settings.sourceCharacteristics[7] = c.source;
        EXPECT_EQ(runDistance(request).distance(), c.expected);
        // In blocks of one cell each move crosses a border, so the growth and the source's limits
        // have to be carried over along with the value.
        EXPECT_EQ(runDistance(request, {1, 1}).distance(), c.expected);
    }
}

TEST(NetworkDistance, HeightsCountInMapUnits) {
    // Cells of 10 feet with heights in metres: the first step rises by 9.8 feet, the second one by 10.2.
    DistanceCase request = networkCase(3, 1);
    request.settings.cellWidth = request.settings.cellHeight = 10;
    request.settings.metresPerUnit = 0.3048;
    request.bind(Input::source, sourcesAt(request.settings.raster, {{{0, 0}, 1}}));
    request.bind(Input::vertical, {{0, 3, 6.1}, {}});
    // Over 10 feet, 9.84 feet make a slope of about 44.5 degrees and 10.17 feet one of about 45.5,
    // so the limit of 45 separates the two steps. Heights mistaken for feet would let both pass.
    request.settings.verticalFactor = CreateVerticalFactor({.kind = 1, .zero = 1, .low = -45, .hi = 45}, 0.3048);
    EXPECT_EQ(runDistance(request).distance(), (std::vector<double>{0, 10, DistanceResults::noData}));
}

TEST(NetworkDistance, CostsThatAreNotPositiveBlockWithAWarning) {
    DistanceCase request = networkCase(3, 1);
    request.bind(Input::source, sourcesAt(request.settings.raster, {{{0, 0}, 1}}));
    // The zero in the middle is the only way to the last cell, so that one stays unreached
    // although its own cost is valid.
    request.bind(Input::cost, {{1, 0, 1}, {}});
    const DistanceResults results = runDistance(request);
    EXPECT_EQ(results.distance(), (std::vector<double>{0, DistanceResults::noData, DistanceResults::noData}));
    EXPECT_TRUE(results.valueWarning);

    // Costs that are too small for the precision of the results must still increase from cell to cell.
    request.settings.defaultCharacteristics.startCost = 1e6;
    request.bind(Input::cost, {{1e-9, 1e-9, 1e-9}, {}});
    // Near 1e6, neighbouring single-precision numbers are 0.0625 apart, so a step of 1e-9 vanishes
    // in the sum unless the offer is raised.
    const std::vector<double> raised = runDistance(request).distance();
    EXPECT_LT(raised[0], raised[1]);
    EXPECT_LT(raised[1], raised[2]);
}

TEST(NetworkDistance, EndsAtTheLastDestinationOnlyInOneBlock) {
    DistanceCase request = networkCase(100, 1);
    const Box& raster = request.settings.raster;
    request.bind(Input::source, sourcesAt(raster, {{{0, 0}, 1}}));
    request.bind(Input::destinations, sourcesAt(raster, {{{10, 0}, 1}, {{20, 0}, 1}}));
    // Every move costs 1, so the distance equals the column. The run goes on past the destination
    // at 10, since the one at 20 is still open.
    EXPECT_EQ(runDistance(request).distance()[20], 20);
    EXPECT_EQ(runDistance(request).distance()[21], DistanceResults::noData);
    // With several blocks the destinations don't end the run, and even the last column gets its
    // value.
    EXPECT_EQ(runDistance(request, {15, 1}).distance()[99], 99);
}

TEST(NetworkDistance, SourcesWithoutCostAreDroppedAndReported) {
    DistanceCase request = networkCase(3, 1);
    request.bind(Input::source, sourcesAt(request.settings.raster, {{{0, 0}, 1}, {{2, 0}, -5}}));
    request.bind(Input::cost, {{1, 1, 1}, {0, 1, 1}});
    request.settings.outputs.allocation = true;
    // In blocks of one cell the dropped source has a block to itself, and it must still be counted
    // exactly once.
    for (const int width : {3, 1}) {
        const DistanceResults results = runDistance(request, {.width = width});
        EXPECT_EQ(results.bands.at(Output::allocation)[0], (std::vector<double>{DistanceResults::noData, -5, -5}));
        EXPECT_EQ(results.sourcesDropped, 1);
    }
}

TEST(NetworkDistance, SourcesWithoutAValueAreNone) {
    DistanceCase request = networkCase(4, 1);
    request.bind(Input::source, sourcesAt(request.settings.raster, {{{0, 0}, 1}, {{3, 0}, 1}}));
    // The value raster replaces the ids: column 3 is allocated as 7, not as 1. Column 0 has no
    // value and so isn't a source, which leaves it 3 moves from the other one.
    request.bind(Input::value, {{-9999, 5, 6, 7}, {0, 1, 1, 1}});
    request.settings.outputs.allocation = true;
    const DistanceResults results = runDistance(request);
    EXPECT_EQ(results.distance(), (std::vector<double>{3, 2, 1, 0}));
    EXPECT_EQ(results.bands.at(Output::allocation)[0], std::vector(4, 7.0));
}

}  // namespace
}  // namespace vexa::fmm
