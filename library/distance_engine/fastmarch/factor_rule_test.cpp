#include "distance_engine/fastmarch/geometry.h"
#include "distance_engine/fastmarch/test_march.h"
#include "distance_engine/frame/factor_builder.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vexa::fmm {
namespace {

constexpr double pi = 3.141592653589793;

// Runs fast marching from the centre of the unit square, with the same direction in all cells, and returns the largest
// error.
double largestError(int n, double direction, const HorizontalFactor& factor,
                    const std::function<double(double, double)>& exact) {
    DistanceCase request = marchCase(n, n, {{n / 2, n / 2}});
    request.settings.cellWidth = request.settings.cellHeight = 1.0 / (n - 1);
    request.bind(Input::horizontal, rasterOf(request.settings.raster, [=](int, int) { return direction; }));
    request.settings.horizontalFactor = factor;
    const std::vector<double> distance = runDistance(request).distance();
    double largest = 0;
    for (int row = 0; row < n; ++row)
        for (int column = 0; column < n; ++column) {
            const double east = (column - n / 2) / (n - 1.0), north = (n / 2 - row) / (n - 1.0);
            largest = std::max(largest, std::abs(distance[row * n + column] - exact(east, north)));
        }
    return largest;
}

// The exact distance if a unit of length costs `factor` in the direction of the move. As a path may combine directions,
// the area within a cost of 1 is the convex hull of the points that each direction reaches.
std::function<double(double, double)> distanceByHull(const std::function<double(double azimuth)>& factor) {
    constexpr int steps = 720;
    std::vector<double> width(steps, 0.0);  // of the hull
    const auto angle = [](int i) { return 2 * pi * i / steps; };
    for (int n = 0; n < steps; ++n)
        for (int i = 0; i < steps; ++i)
            width[n] = std::max(width[n], std::cos(angle(i) - angle(n)) / factor(360.0 * i / steps));
    return [width, angle](double east, double north) {
        double distance = 0;
        for (int n = 0; n < steps; ++n)
            distance = std::max(distance, (east * std::sin(angle(n)) + north * std::cos(angle(n))) / width[n]);
        return distance;
    };
}

TEST(FactorRule, ErrorFallsWithTheCellSize) {
    const auto straight = [](double east, double north) { return std::hypot(east, north); };
    EXPECT_LT(largestError(21, -1, HfNone{}, straight), 0.0053);
    EXPECT_LT(largestError(41, -1, HfNone{}, straight), 0.0039);
    EXPECT_LT(largestError(81, -1, HfNone{}, straight), 0.0025);

    const double wind = 30;
    const auto exact = distanceByHull([=](double azimuth) { return 1 + 0.01 * relativeAngle(wind, azimuth); });
    EXPECT_LT(largestError(21, wind, HfLinear{1, 180, 0.01}, exact), 0.0125);
    EXPECT_LT(largestError(41, wind, HfLinear{1, 180, 0.01}, exact), 0.0097);
}

TEST(FactorRule, WalkingTakesItsTime) {
    // The slope rises by 10 % to the east, with cells of 10 m. Compares the hours to the ends of the middle row, and
    // along the slope.
    const auto hours = [](double slope) { return std::exp(3.5 * std::abs(slope + 0.05)) / 6000; };
    for (const bool towardsSource : {false, true}) {
        SCOPED_TRACE(towardsSource);
        DistanceCase request = marchCase(21, 21, {{10, 10}});
        request.settings.cellWidth = request.settings.cellHeight = 10;
        request.settings.defaultCharacteristics.towardsSource = towardsSource;
        request.bind(Input::vertical, rasterOf(request.settings.raster, [](int column, int) { return column; }));
        request.settings.verticalFactor = CreateVerticalFactor({.kind = 11, .low = -70, .hi = 70}, 1);
        const std::vector<double> time = runDistance(request).distance();
        const double up = 100 * hours(0.1), down = 100 * hours(-0.1);
        EXPECT_NEAR(time[10 * 21 + 20], towardsSource ? down : up, 1e-7);
        EXPECT_NEAR(time[10 * 21], towardsSource ? up : down, 1e-7);
        EXPECT_NEAR(time[10], 100 * hours(0), 1e-4);
    }
}

TEST(FactorRule, ThinBarriersHold) {
    for (const double wall : {1000.0, 0.0}) {
        DistanceCase request = marchCase(21, 21, {{5, 10}});
        MemoryRaster cost = rasterOf(request.settings.raster, [&](int column, int) { return column == 10 ? 1000 : 1; });
        if (wall == 0)
            for (int row = 0; row < 21; ++row) {
                cost.validity.resize(21 * 21, 1);
                cost.validity[row * 21 + 10] = 0;
            }
        request.bind(Input::cost, cost);
        request.bind(Input::horizontal, rasterOf(request.settings.raster, [](int, int) { return -1; }));
        const std::vector<double> distance = runDistance(request).distance();
        for (int row = 0; row < 21; ++row)
            if (wall == 0) EXPECT_EQ(distance[row * 21 + 11], DistanceResults::noData);
            else EXPECT_GT(distance[row * 21 + 11], 1000);
    }
}

TEST(FactorRule, NoWayLeadsOverCellsThatForbidIt) {
    // The horizontal directions point away from a single place, like wind, so no allowed move leads towards that place.
    const auto east = [](int column) { return column - 30.5; };
    const auto north = [](int row) { return 26.5 - row; };
    DistanceCase request = marchCase(61, 61, {{30, 30}});
    request.bind(Input::horizontal, rasterOf(request.settings.raster, [&](int column, int row) {
                     return DirectionFromVector({east(column), north(row)});
                 }));
    request.settings.horizontalFactor = HfBinary{1, 80};
    const std::vector<double> distance = runDistance(request).distance();
    EXPECT_GT(std::count_if(distance.begin(), distance.end(), [](double d) { return d > 0; }), 3000);
    for (int row = 0; row < 61; ++row)
        for (int column = 0; column < 61; ++column)
            if (std::hypot(east(column), north(row)) < std::hypot(east(30), north(30))) {
                EXPECT_EQ(distance[row * 61 + column], DistanceResults::noData) << column << ' ' << row;
            }
}

// Most cells are too steep to be reached straight; a path has to climb in bends.
TEST(FactorRule, SteepGroundIsReachedInBends) {
    DistanceCase request = marchCase(61, 61, {{30, 30}, {31, 30}, {32, 30}, {30, 31}, {31, 31}, {32, 31}});
    request.bind(Input::vertical, rasterOf(request.settings.raster, [](int column, int row) {
                     return std::tan(25 / degreesPerRadian) * std::sqrt(0.5) * (column - row);
                 }));
    request.settings.verticalFactor = CreateVerticalFactor({.kind = 1, .zero = 1, .low = -5, .hi = 5}, 1);
    const std::vector<double> distance = runDistance(request).distance();
    EXPECT_LT(std::ranges::count(distance, DistanceResults::noData), 30);
}

TEST(FactorRule, ForbiddenMovesStayForbidden) {
    // Only moves within 40 degrees of east are allowed. The first row costs nothing, but that doesn't allow other
    // directions there.
    DistanceCase request = marchCase(9, 9, {{4, 4}});
    request.bind(Input::cost, rasterOf(request.settings.raster, [](int, int row) { return row == 0 ? 0 : 1; }));
    request.bind(Input::horizontal, rasterOf(request.settings.raster, [](int, int) { return 90 + 360; }));
    request.settings.horizontalFactor = HfBinary{1, 40};
    const std::vector<double> distance = runDistance(request).distance();
    EXPECT_EQ(distance[4 * 9 + 8], 4);
    for (int row = 0; row < 9; ++row)
        for (int column = 0; column < 9; ++column)
            if (std::abs(row - 4) > std::tan(40 / degreesPerRadian) * (column - 4)) {
                EXPECT_EQ(distance[row * 9 + column], DistanceResults::noData) << column << ' ' << row;
            }
}

TEST(FactorRule, FreeWaysOpenNoForbiddenOnes) {
    // Moves to the east have a cost, moves to the side are free, and moves to the west are forbidden. So is the last
    // column.
    DistanceCase request = marchCase(9, 9, {{4, 4}});
    request.bind(Input::cost,
                 rasterOf(request.settings.raster, [](int column, int) { return column == 8 ? impossible : 1; }));
    request.bind(Input::horizontal, rasterOf(request.settings.raster, [](int, int) { return 90; }));
    request.settings.horizontalFactor = HfForward{1, 0};
    const std::vector<double> distance = runDistance(request).distance();
    for (int row = 0; row < 9; ++row)
        for (int column = 0; column < 9; ++column) {
            const bool reached =
                (column == 4 && row == 4) || (column > 4 && column < 8 && std::abs(row - 4) <= column - 4);
            EXPECT_EQ(distance[row * 9 + column] != DistanceResults::noData, reached) << column << ' ' << row;
        }
}

TEST(FactorRule, NoCostsAreCostsOfOne) {
    for (int horizontal = 0; horizontal <= 4; ++horizontal)
        for (const int vertical : {0, 1, 2, 3, 5, 6, 7, 11, 12}) {
            SCOPED_TRACE(testing::Message() << horizontal << ' ' << vertical);
            DistanceCase request = marchCase(17, 15, {{8, 7}});
            const Box& raster = request.settings.raster;
            request.bind(Input::horizontal, roughRaster(raster, 1, 0, 360));
            request.bind(Input::vertical, roughRaster(raster, 2, 0, 1));
            request.settings.horizontalFactor = CreateHorizontalFactor(
                {.kind = horizontal, .zero = 1, .cutAngle = 150, .side = 2, .coefficient = 0.01});
            request.settings.verticalFactor = CreateVerticalFactor(
                {.kind = vertical, .zero = 1, .coefficient = 0.005, .low = -60, .hi = 60, .cosPow = 1, .secPow = 1}, 1);
            const std::vector<double> without = runDistance(request).distance();
            request.bind(Input::cost, rasterOf(raster, [](int, int) { return 1; }));
            EXPECT_EQ(without, runDistance(request).distance());
            EXPECT_GT(std::count_if(without.begin(), without.end(), [](double d) { return d > 0; }), 100);
        }
}

TEST(FactorRule, WorksOnTheSpheroid) {
    // Cells of about 1 km at the equator, where plane and spheroid hardly differ. The slope is 10 %.
    const int n = 21;
    const double cell = 0.01, metres = 6378137 * cell / degreesPerRadian;
    DistanceCase request = marchCase(n, n, {{10, 10}});
    const Box& raster = request.settings.raster;
    request.bind(Input::vertical, rasterOf(raster, [&](int column, int) { return 0.1 * metres * column; }));
    request.bind(Input::horizontal, rasterOf(request.settings.raster, [](int, int) { return 90; }));
    request.settings.verticalFactor = CreateVerticalFactor({.kind = 11, .low = -70, .hi = 70}, 1);
    request.settings.horizontalFactor = HfLinear{1, 180, 0.01};
    request.settings.outputs.localDirection = true;

    request.settings.cellWidth = request.settings.cellHeight = metres;
    const DistanceResults plane = runDistance(request);
    request.settings.cellWidth = request.settings.cellHeight = cell;
    request.settings.north = 10.5 * cell;
    request.settings.geodesic = true;
    const DistanceResults spheroid = runDistance(request);
    const auto back = [](const DistanceResults& results) { return results.bands.at(Output::localDirection)[0]; };
    for (int i = 0; i < n * n; ++i) {
        EXPECT_NEAR(spheroid.distance()[i], plane.distance()[i], 0.01 * plane.distance()[i]) << i;
        if (i / n != 10) {  // in the middle row two paths are equally good
            EXPECT_NEAR(back(spheroid)[i], back(plane)[i], 3) << i;
        }
    }
}

TEST(FactorRule, GoesAroundNarrowWorlds) {
    // The raster is so narrow that the margins contain some columns three times. The result must not depend on the
    // position of the seam.
    const auto distances = [](int sourceColumn) {
        DistanceCase request = marchCase(6, 9, {{sourceColumn, 0}});
        request.settings.margin = 4;
        request.settings.wrapAround = true;
        request.bind(Input::vertical, rasterOf(request.settings.raster, [=](int column, int row) {
                         return 0.3 * ((column - sourceColumn + 6) % 6 == 1 ? row : 0);
                     }));
        request.settings.verticalFactor = CreateVerticalFactor({.kind = 11, .low = -10, .hi = 20}, 6000);
        return runDistance(request).distance();
    };
    const std::vector<double> first = distances(0);
    for (int shift = 1; shift < 6; ++shift) {
        const std::vector<double> other = distances(shift);
        for (int i = 0; i < 6 * 9; ++i)
            EXPECT_NEAR(other[i / 6 * 6 + (i % 6 + shift) % 6], first[i], 0.01 * first[i]) << shift << ' ' << i;
    }
}

// Hiking time over rough terrain, with a single source.
DistanceCase walk(unsigned seed, double steepness) {
    DistanceCase request = marchCase(61, 47, {{3, 40}, {50, 2}, {28, 21}});
    const Box& raster = request.settings.raster;
    request.bind(Input::cost, roughRaster(raster, seed, 1, seed % 2 ? 1.5 : 10, 15));
    request.bind(Input::vertical, roughRaster(raster, seed + 50, 0, steepness));
    request.settings.verticalFactor = CreateVerticalFactor({.kind = 11, .low = -60, .hi = 60}, 1);
    return request;
}

TEST(FactorRule, WaysAreOnlyDroppedWhenTheyCannotWin) {
    // A direction raster without any directions changes nothing. But with a law that has a factor of 0, no way can be
    // excluded early.
    for (const double steepness : {0.0, 0.1, 0.5, 2.0})
        for (unsigned seed = 1; seed <= 4; ++seed) {
            SCOPED_TRACE(testing::Message() << steepness << ' ' << seed);
            DistanceCase request = walk(seed, steepness);
            request.settings.defaultCharacteristics.towardsSource = seed > 2;
            const std::vector<double> distance = runDistance(request).distance();
            request.bind(Input::horizontal, rasterOf(request.settings.raster, [](int, int) { return -1; }));
            request.settings.horizontalFactor = HfForward{1, 0};
            EXPECT_EQ(distance, runDistance(request).distance());
        }
}

TEST(FactorRule, HardlyNoticesHowTheRasterIsCut) {
    for (unsigned seed = 1; seed <= 4; ++seed) {
        SCOPED_TRACE(seed);
        DistanceCase request = walk(seed, 0.5);
        request.settings.margin = 4;
        const std::vector<double> whole = runDistance(request).distance();
        request.settings.tileWidth = request.settings.tileHeight = 8;
        request.settings.memoryBudget = 1;  // keeps all cells in scratch files
        EXPECT_EQ(whole, runDistance(request).distance());
        const std::vector<double> cut = runDistance(request, {.width = 16, .height = 19}).distance();
        EXPECT_EQ(cut, runDistance(request, {.width = 16, .height = 19, .threads = 4}).distance());
        // The order in which cells are taken determines which ways open, and it differs between blocks.
        double apart = 0;
        for (std::size_t i = 0; i < whole.size(); ++i)
            apart += whole[i] > 0 ? std::abs(cut[i] / whole[i] - 1) / whole.size() : 0;
        EXPECT_LT(apart, 0.002);
    }
}

}  // namespace
}  // namespace vexa::fmm
