/*
 * Checks the marching through whole runs. A test builds a request with marchCase, binds rasters to
 * its inputs, changes settings, and compares what runDistance returns with a closed formula, a
 * search over all candidates or another run. What is bound also decides the rule: with a surface
 * or on the spheroid the triangle rule marches, otherwise the flat one, unless factors are
 * present. That is why many tests repeat their body with a level surface, which must not change
 * the expected values. Positions are given as column and row, while results are indexed by row *
 * width + column. Several tests go on altering one request between runs, so the order of their
 * steps matters.
 */
#include "distance_engine/fastmarch/test_march.h"
#include "distance_engine/fastmarch/triangle_rule.h"

#include <gtest/gtest.h>

#include <cmath>

#include <geodesic.h>

namespace vexa::fmm {
namespace {

// --- against exact solutions -----------------------------------------------------------------------------------------

// Runs fast marching over the unit square with `n` cells along each side. Returns the largest difference from the exact
// distance.
double largestError(DistanceCase request, int n, const Formula& exact) {
    const DistanceResults results = runDistance(request);
    double largest = 0;
    for (int row = 0; row < n; ++row)
        for (int column = 0; column < n; ++column)
            largest = std::max(largest, std::abs(results.distance()[row * n + column] - exact(column, row)));
    return largest;
}

// The centres of the first and the last cell are one unit apart, so n cells have n - 1 gaps: 21
// cells are 0.05 wide each. An empty list of sources leaves it to the caller to mark some before
// the run.
DistanceCase unitSquare(int n, std::initializer_list<Position> sources) {
    DistanceCase request = marchCase(n, n, sources);
    request.settings.cellWidth = request.settings.cellHeight = 1.0 / (n - 1);
    return request;
}

// Measures three kinds of ground at four resolutions: even ground, a level surface, and a cost
// that varies with the column. Each has an absolute limit per size and a limit relative to the
// size before, so neither a constant error nor a slower convergence goes unnoticed.
TEST(FastMarch, ErrorFallsWithTheCellSize) {
    // The inner function captures n by value because it is used after this call has returned. The
    // centre n / 2 is an integer division, and as n is odd it is the true middle cell.
    const auto fromCentre = [](int n) {
        return [n](int column, int row) { return std::hypot(column - n / 2, row - n / 2) / (n - 1); };
    };
    // Halving the cell size reduces the error to about two thirds, which is the best possible for a front around a
    // point.
    double flatBefore = 1, surfaceBefore = 1, slopeBefore = 1;
    // One limit for each size in the loop below; i indexes all three arrays, so another size needs
    // another entry in each.
    const double flatLimits[] = {0.0155, 0.0108, 0.0073, 0.0047}, surfaceLimits[] = {0.0098, 0.0063, 0.0039, 0.0024};
    const double slopeLimits[] = {0.0226, 0.0124, 0.0071, 0.0041};
    // 2 * n - 1 doubles the number of gaps between cells: 21, 41, 81 and 161 cells have 20, 40, 80
    // and 160 gaps. So the cell size halves exactly and the middle stays on a cell.
    for (int i = 0, n = 21; i < 4; ++i, n = 2 * n - 1) {
        SCOPED_TRACE(n);
        const DistanceCase plain = unitSquare(n, {{n / 2, n / 2}});
        const double flat = largestError(plain, n, fromCentre(n));
        EXPECT_LT(flat, flatLimits[i]);
        // The first size is compared with the starting value of 1, which it passes easily; the
        // ratio says something from the second size on.
        EXPECT_LT(flat, flatBefore * 0.72);
        flatBefore = flat;

        DistanceCase levelSurface = plain;
        // A constant height leaves all distances as they are in the plane, but the bound surface
        // leads to the triangle rule. The same exact formula can therefore judge both rules.
        levelSurface.bind(Input::surface, rasterOf(plain.settings.raster, [](int, int) { return 100; }));
        const double surface = largestError(levelSurface, n, fromCentre(n));
        EXPECT_LT(surface, surfaceLimits[i]);
        EXPECT_LT(surface, surfaceBefore * 0.72);
        surfaceBefore = surface;

        // Speed 1 + 2x, for which the distance from a point is known in closed form.
        const auto speed = [n](int column) { return 1 + 2.0 * column / (n - 1); };
        DistanceCase slope = plain;
        // Cost is time per length, the reciprocal of the speed.
        slope.bind(Input::cost, rasterOf(plain.settings.raster, [&](int column, int) { return 1 / speed(column); }));
        // For a speed that grows by 2 per unit, the time is acosh(1 + 2² * d² / (2 * v0 * v1)) /
        // 2. At the east end of the middle row d is 0.5 and the speeds are 2 and 3, which gives
        // acosh(13 / 12) / 2 = ln(1.5) / 2 = 0.2027. That is also the integral of 1 / (1 + 2x)
        // from 0.5 to 1.
        const double error = largestError(slope, n, [&](int column, int row) {
            const double apart = fromCentre(n)(column, row);
            return std::acosh(1 + 4 * apart * apart / (2 * speed(n / 2) * speed(column))) / 2;
        });
        EXPECT_LT(error, slopeLimits[i]);
        EXPECT_LT(error, slopeBefore * 0.72);
        slopeBefore = error;
    }
}

TEST(FastMarch, StraightFrontIsExact) {
    // From the whole west edge, with cost 1 + x: each step costs as much as the cell that it enters.
    const int n = 41;
    DistanceCase request = unitSquare(n, {});
    // Every cell of column 0 becomes a source, so the front stays parallel to the edge and no
    // error from a front around a point arises.
    for (int row = 0; row < n; ++row) request.inputs[Input::source].validity[row * n] = 1;
    const Formula cost = [](int column, int) { return 1 + column / (n - 1.0); };
    request.bind(Input::cost, rasterOf(request.settings.raster, cost));
    // The expected value is a sum over the cells entered, not the integral of the cost. With h = 1
    // / (n - 1), the sum of h * (1 + k * h) for k from 1 to the column is x + x² / 2 + x * h / 2.
    // For column 1, h = 0.025 and the sum is 0.025 * 1.025 = 0.025625. The last term is what
    // distinguishes it from the integral, and without it the limit of 1e-6 couldn't hold.
    EXPECT_LT(largestError(request, n,
                           [&](int column, int) {
                               const double x = column / (n - 1.0);
                               return x + x * x / 2 + x / (n - 1) / 2;
                           }),
              1e-6);
}

TEST(FastMarch, InclinedPlaneIsAsLongAsItIs) {
    // An inclined plane with a slope of 3/4 to the east: distances on it are those in a plane with cells 1.25 long.
    const int n = 41, middle = n / 2;
    DistanceCase request = marchCase(n, n, {{middle, middle}});
    // The height rises by 0.75 per column, so a step to the east is sqrt(1 + 0.75²) = 1.25 long,
    // while a step to the north or south keeps its length of 1.
    request.bind(Input::surface, rasterOf(request.settings.raster, [](int column, int) { return 0.75 * column; }));
    EXPECT_LT(largestError(request, n,
                           [&](int column, int row) { return std::hypot(1.25 * (column - middle), row - middle); }),
              0.35);
}

TEST(FastMarch, BendsWhereTheCostChanges) {
    // Beyond column 40 the cost is three times as high. The best path crosses that line at some point between the
    // columns' ends, as in refraction.
    const int n = 81, line = 40;
    DistanceCase request = marchCase(n, n, {{10, 40}});
    request.bind(Input::cost,
                 rasterOf(request.settings.raster, [&](int column, int) { return column > line ? 3 : 1; }));
    // Only cells at least five columns beyond the line are compared, in steps of five.
    const DistanceResults results = runDistance(request);
    for (int row = 0; row < n; row += 5)
        for (int column = line + 5; column < n; column += 5) {
            // Searches the crossing point in steps of 0.1 row instead of solving the law of
            // refraction. The line runs through the centres of column 40, because the step from
            // there to column 41 already costs 3. For row 40 and column 45, the straight crossing
            // is best: 30 + 3 * 5 = 45, so an error of 0.9 is allowed there.
            double exact = 1e9;
            for (double crossing = 0; crossing < n; crossing += 0.1)
                exact = std::min(exact,
                                 std::hypot(line - 10, crossing - 40) + 3 * std::hypot(column - line, crossing - row));
            EXPECT_NEAR(results.distance()[row * n + column], exact, 0.02 * exact) << column << ' ' << row;
        }
}

TEST(FastMarch, CellsNeedNotBeSquare) {
    const int width = 61, height = 21;
    // Rule 0 is even ground, rule 1 adds a level surface, and rule 2 adds a direction raster in
    // which no cell has a direction. The true distances are the same for all three.
    for (const int rule : {0, 1, 2}) {
        SCOPED_TRACE(rule);
        DistanceCase request = marchCase(width, height, {{30, 10}});
        request.settings.cellWidth = 10;
        request.settings.cellHeight = 30;
        request.settings.outputs.localDirection = true;
        if (rule == 1) request.bind(Input::surface, rasterOf(request.settings.raster, [](int, int) { return 0; }));
        if (rule == 2) request.bind(Input::horizontal, rasterOf(request.settings.raster, [](int, int) { return -1; }));
        const DistanceResults results = runDistance(request);
        const std::vector<double>& back = results.bands.at(Output::localDirection)[0];
        for (int row = 0; row < height; ++row)
            for (int column = 0; column < width; ++column) {
                // Offsets in map units, not in cells. Rows are counted from the north, so a larger
                // row lies further south.
                const double east = 10 * (column - 30), south = 30 * (row - 10), exact = std::hypot(east, south);
                ASSERT_NEAR(results.distance()[row * width + column], exact, 16) << column << ' ' << row;
                // Near the source a direction can deviate more, since few cells lie between, so
                // only cells beyond a distance of 100 are checked. The way back from a cell to the
                // south-east leads north-west, hence the sign of east. Due east of the source,
                // atan2 gives -90 degrees where the result is 270; the remainder by 360 makes both
                // the same.
                if (exact > 100) {
                    ASSERT_LT(std::abs(std::remainder(
                                  back[row * width + column] - std::atan2(-east, south) * degreesPerRadian, 360)),
                              12)
                        << column << ' ' << row;
                }
            }
    }
}

TEST(FastMarch, TriangleIsCrossedOrPassedAround) {
    const Vector north{0, 1, 0}, east{1, 0, 0};
    // The front passes both ends at 0 and so lies along the side between them. The nearest point
    // of that side is its middle, sqrt(0.5) away, and t = 0.5 stands for it.
    const TriangleArrival level = SolvePlainTriangle(north, east, 0, 0, 1);
    EXPECT_NEAR(level.value, std::sqrt(0.5), 1e-15);
    EXPECT_NEAR(level.t, 0.5, 1e-15);
    // First case: the front reaches A too late to come through the side. Second case: without cost, the cheaper end
    // counts, and A if both are equal.
    EXPECT_EQ(SolvePlainTriangle(north, east, 3, 0, 1).value, 1);
    // Without cost, every point of the side would yield 2, so the value alone doesn't settle t. An
    // equal pair has to give t = 1, which stands for A.
    const TriangleArrival free = SolvePlainTriangle(north, east, 2, 2, 0);
    EXPECT_EQ(free.value, 2);
    EXPECT_EQ(free.t, 1);
}

// --- barriers, sources, directions -----------------------------------------------------------------------------------

// The value behind a wall in the middle column, which has a gap in the first row or none. The source is in the last
// row, west of the wall.
double behindWall(bool surface, std::optional<double> wallCost, bool gap) {
    DistanceCase request = marchCase(21, 21, {{5, 20}});
    // Without a wall cost the wall cells get 1 here, which has no effect because they are marked
    // as invalid below.
    MemoryRaster cost = rasterOf(request.settings.raster, [&](int column, int row) {
        return column == 10 && !(gap && row == 0) ? wallCost.value_or(1) : 1;
    });
    if (!wallCost)
        for (int row = gap ? 1 : 0; row < 21; ++row) {
            // Only the first pass can add entries, and these are valid; later passes find the full
            // size. With a gap the loop starts at row 1, which leaves the cell in row 0 open.
            cost.validity.resize(21 * 21, 1);
            cost.validity[row * 21 + 10] = 0;
        }
    request.bind(Input::cost, cost);
    if (surface) request.bind(Input::surface, rasterOf(request.settings.raster, [](int, int) { return 0; }));
    // Column 15 is the mirror image of the source's column 5 in the wall at column 10, so both
    // halves of a way through the gap are equally long.
    return runDistance(request).distance()[20 * 21 + 15];
}

TEST(FastMarch, ThinBarriersHold) {
    for (const bool surface : {false, true}) {
        SCOPED_TRACE(surface);
        // Without a gap, one diagonal step or one triangle that reaches across the wall would be
        // enough to give this cell a value.
        EXPECT_EQ(behindWall(surface, {}, false), DistanceResults::noData);
        EXPECT_GT(behindWall(surface, 1000, false), 1000);
        // The gap is 5 columns and 20 rows away from both the source and the cell behind the wall,
        // so the way around is 2 * 20.6 = 41.2 long. That is far below 1000, so an expensive wall
        // has to give the same result as an impassable one.
        const double around = 2 * std::hypot(5, 20);
        EXPECT_NEAR(behindWall(surface, {}, true), around, 1.5);
        EXPECT_NEAR(behindWall(surface, 1000, true), around, 1.5);
    }
}

TEST(FastMarch, SourcesDifferInCostAndRange) {
    // The first source pays twice the cost; the second one stops at a cost of 4.
    for (const bool surface : {false, true}) {
        SCOPED_TRACE(surface);
        DistanceCase request = marchCase(13, 1, {{0, 0}, {12, 0}});
        // Cell 12 becomes source 2, while cell 0 belongs to source 1; the keys of the
        // characteristics below refer to these values.
        request.inputs[Input::source].values[12] = 2;
        request.settings.sourceCharacteristics = {{1, {.costMultiplier = 2}}, {2, {.startCost = 1, .capacity = 4}}};
        request.settings.outputs.allocation = true;
        if (surface) request.bind(Input::surface, rasterOf(request.settings.raster, [](int, int) { return 0; }));
        const DistanceResults results = runDistance(request);
        // Source 2 starts with 1 and reaches columns 11, 10 and 9 at 2, 3 and 4. Column 8 would be
        // 5, above its capacity, so it goes to source 1 at 8 * 2 = 16, although 5 would be less. A
        // value equal to the capacity is still allowed.
        EXPECT_EQ(results.distance(), (std::vector<double>{0, 2, 4, 6, 8, 10, 12, 14, 16, 4, 3, 2, 1}));
        EXPECT_EQ(results.bands.at(Output::allocation)[0],
                  (std::vector<double>{1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2}));

        // A source whose start cost exceeds its own capacity doesn't exist, and doesn't block others.
        request.settings.sourceCharacteristics[2].capacity = 0.5;
        // Source 1 now has to march through all 12 steps, over the cell of source 2 itself: 12 * 2
        // = 24.
        EXPECT_EQ(runDistance(request).distance()[12], 24);
        // A second cell of the excluded source lies in the middle of the way. With blocks 4 wide,
        // the block of columns 4 to 7 contains no other source, and the front still has to pass
        // through it.
        request.inputs[Input::source].validity[6] = 1;
        request.inputs[Input::source].values[6] = 2;
        for (const int width : {13, 4}) EXPECT_EQ(runDistance(request, {.width = width}).distance()[12], 24);
    }
}

// A line between the cells of two sources would reach the cells beside both too early.
TEST(FastMarch, FrontsOfDifferentSourcesOnlyTouch) {
    for (const bool surface : {false, true}) {
        // The two cells touch at a corner and get different values below. The cell at column 2,
        // row 1 lies beside both: a front line joining them would reach it at 0.71, but each
        // source alone reaches it at 1.
        DistanceCase request = marchCase(40, 40, {{1, 1}, {2, 2}});
        const Box& raster = request.settings.raster;
        MemoryRaster& sources = request.inputs[Input::source];
        // The standard fixes the output of this generator for a given seed, so the sources are the
        // same on every platform. The first 201 cells get no further sources, which keeps the
        // surroundings of the first two as they are.
        std::mt19937 random(3);
        for (std::size_t i = 0; i < sources.values.size(); ++i) {
            sources.values[i] = static_cast<double>(i);
            sources.validity[i] = sources.validity[i] || (i > 200 && random() % 10 == 0);
        }
        if (surface) request.bind(Input::surface, rasterOf(raster, [](int, int) { return 0; }));
        const std::vector<double> distance = runDistance(request).distance();
        EXPECT_EQ(distance[40 + 2], 1);
        // The nearest source is found by trying all cells. A distance may exceed it by a quarter
        // but never fall below it, as that would mean a line between different sources had been
        // used.
        for (int i = 0; i < 1600; ++i) {
            double nearest = 1e9;
            for (int k = 0; k < 1600; ++k)
                if (sources.validity[k]) nearest = std::min(nearest, std::hypot(i % 40 - k % 40, i / 40 - k / 40));
            ASSERT_GE(distance[i], nearest - 1e-6) << i;
            ASSERT_LE(distance[i], nearest * 1.25) << i;
        }
    }
}

// Several sources give the minimum of their single distances, except at the borders between them, where a front lacks
// the second cell of a line because it belongs to another source.
TEST(FastMarch, SeveralSourcesAreAsNearAsTheNearestOfThem) {
    // The keys are the source values 1 to 3 assigned below. Source 2 has no capacity in any case;
    // if all three had one, a cell might be out of reach for all of them, its minimum would stay
    // infinite and the comparison would fail.
    const std::map<std::int64_t, SourceCharacteristicsEntry> cases[] = {
        {},
        {{1, {.startCost = 5}}, {2, {.startCost = 10}}},
        {{2, {.costMultiplier = 1.3}}, {3, {.costMultiplier = 1.7}}},
        {{1, {.capacity = 150}}, {2, {.costMultiplier = 1.3}}, {3, {.costMultiplier = 0.7, .capacity = 100}}}};
    // The same places as in the request below, as row * size + column: column 10 in row 12 is cell
    // 970.
    const int size = 80, cells[] = {12 * size + 10, 20 * size + 60, 70 * size + 30};
    for (const auto& characteristics : cases) {
        SCOPED_TRACE(&characteristics - cases);
        DistanceCase request = marchCase(size, size, {{10, 12}, {60, 20}, {30, 70}});
        MemoryRaster& source = request.inputs[Input::source];
        for (int i = 0; i < 3; ++i) source.values[cells[i]] = i + 1;
        request.bind(Input::cost, roughRaster(request.settings.raster, 3, 1, 10));
        request.settings.sourceCharacteristics = characteristics;
        request.settings.outputs.allocation = true;
        const DistanceResults together = runDistance(request);
        std::vector<double> least(size * size, std::numeric_limits<double>::infinity());
        // Changes the validity in the request itself, so the run with all sources has to come
        // first.
        for (const int only : cells) {
            for (const int cell : cells) source.validity[cell] = cell == only;
            const std::vector<double> alone = runDistance(request).distance();
            for (std::size_t i = 0; i < least.size(); ++i)
                if (alone[i] != DistanceResults::noData) least[i] = std::min(least[i], alone[i]);
        }
        int others = 0;
        for (std::size_t i = 0; i < least.size(); ++i) {
            // Additional sources must not make a cell cheaper than its best single source does.
            ASSERT_GE(together.distance()[i], least[i]) << i;
            ASSERT_LE(together.distance()[i], 1.1 * least[i]) << i;
            // Counts every deviation, however small. Fewer than 60 of the 6400 cells may differ,
            // so the deviations have to remain at the borders.
            others += together.distance()[i] != least[i];
        }
        EXPECT_LT(others, 60);
    }
}

TEST(FastMarch, PlacesOnARoadAreTheNearestOnes) {
    for (const bool surface : {false, true}) {
        DistanceCase request = marchCase(60, 60, {});
        const Box& raster = request.settings.raster;
        // The road moves down one row for every two columns, so its cells touch partly along sides
        // and partly at corners.
        for (int c = 0; c < 60; ++c) request.inputs[Input::source].validity[raster.at(c, 10 + c / 2)] = 1;
        if (surface) request.bind(Input::surface, rasterOf(raster, [](int, int) { return 0; }));
        request.settings.outputs.sourceLocation = true;
        const DistanceResults results = runDistance(request);
        const auto& places = results.bands.at(Output::sourceLocation);  // rows and columns
        for (int i = 0; i < 3600; ++i) {
            double nearest = 1e9;
            for (int c = 0; c < 60; ++c) nearest = std::min(nearest, std::hypot(c - i % 60, 10 + c / 2 - i / 60));
            // Compares how far away the reported place is with the nearest road cell, not the
            // places themselves, since two can be equally near. On the road the nearest distance
            // is 0, and the remaining 0.5 admits no other cell.
            ASSERT_LE(std::hypot(places[1][i] - i % 60, places[0][i] - i / 60), 1.1 * nearest + 0.5) << i;
        }
    }
}

TEST(FastMarch, DirectionsPointBack) {
    const int n = 31, middle = n / 2;
    for (const bool surface : {false, true}) {
        SCOPED_TRACE(surface);
        DistanceCase request = marchCase(n, n, {{middle, middle}});
        request.settings.outputs.localDirection = true;
        if (surface) request.bind(Input::surface, rasterOf(request.settings.raster, [](int, int) { return 0; }));
        const DistanceResults results = runDistance(request);
        const std::vector<double>& back = results.bands.at(Output::localDirection)[0];
        // 0 is kept for the source itself, so a cell whose way back leads north has 360. The cell
        // to the east has to go west, 270.
        EXPECT_EQ(back[middle * n + middle], 0);
        EXPECT_EQ(back[(middle + 1) * n + middle], 360);
        EXPECT_EQ(back[middle * n + middle + 1], 270);
        for (int row = 0; row < n; ++row)
            for (int column = 0; column < n; ++column) {
                if (column == middle && row == middle) continue;
                const double azimuth = std::atan2(middle - column, row - middle) * degreesPerRadian;
                EXPECT_LT(std::abs(std::remainder(back[row * n + column] - azimuth, 360)), 12) << column << ' ' << row;
            }
    }
}

TEST(FastMarch, FreeGroundWarnsAndStillRises) {
    for (const bool surface : {false, true}) {
        DistanceCase request = marchCase(4, 1, {{0, 0}});
        // A negative cost in column 2 would make the front go back in value.
        const Formula cost = [](int column, int) { return column == 2 ? -1 : 1; };
        request.bind(Input::cost, rasterOf(request.settings.raster, cost));
        if (surface) request.bind(Input::surface, rasterOf(request.settings.raster, [](int, int) { return 0; }));
        const DistanceResults results = runDistance(request);
        EXPECT_TRUE(results.valueWarning);
        // Column 1 is reached at 1. The step into column 2 adds nothing, so its value is the next
        // larger number of single precision, about 1.0000001, which keeps the values rising.
        EXPECT_EQ(results.distance()[2], std::nextafter(1.0f, 2.0f));
    }
}

TEST(FastMarch, SteepGroundThatCostsDoesntWarn) {
    DistanceCase request = marchCase(200, 200, {{9, 9}, {150, 60}, {80, 170}});
    request.bind(Input::cost, roughRaster(request.settings.raster, 30, 0.5, 0.6));
    request.bind(Input::surface, roughRaster(request.settings.raster, 130, 0, 100));
    EXPECT_FALSE(runDistance(request).valueWarning);  // though a front often passes two cells at the same time
}

// --- cutting ---------------------------------------------------------------------------------------------------------

TEST(FastMarch, SameDistanceHoweverTheRasterIsCut) {
    // Results are compared for exact equality, not within a tolerance: these two rules must not
    // let the blocks influence any value. Odd and even seeds differ in the cost range, up to 3 or
    // up to 40.
    for (const bool surface : {false, true})
        for (unsigned seed = 1; seed <= 6; ++seed) {
            SCOPED_TRACE(testing::Message() << surface << ' ' << seed);
            DistanceCase request = marchCase(57, 43, {{3, 40}, {50, 2}, {28, 21}});
            const Box& raster = request.settings.raster;
            request.bind(Input::cost, roughRaster(raster, seed, 1, seed % 2 ? 3 : 40, 9));
            if (surface) request.bind(Input::surface, roughRaster(raster, seed + 100, 0, 2));
            const std::vector<double> whole = runDistance(request).distance();
            EXPECT_EQ(whole, runDistance(request, {.width = 16, .height = 9}).distance());
            request.settings.tileWidth = request.settings.tileHeight = 8;
            request.settings.memoryBudget = 1;  // keeps all cells in scratch files
            // The 57 columns fall into blocks of 30 and 27, run by two threads, with small tiles
            // and hardly any memory on top.
            const BlockCut halves{.width = 30, .height = 43, .threads = 2};
            EXPECT_EQ(whole, runDistance(request, halves).distance());
        }
}

TEST(FastMarch, ThreadsDontDecideWhoseACellIs) {
    // On even ground, two neighbours often make equal offers.
    DistanceCase request = marchCase(60, 60, {{9, 9}, {50, 9}, {9, 50}, {50, 50}, {29, 30}});
    // Each cell gets its own value, but only the five valid ones are sources. So the allocation
    // shows exactly which source won a cell.
    for (int i = 0; i < 3600; ++i) request.inputs[Input::source].values[i] = i;
    request.settings.outputs = {.localDirection = true, .allocation = true, .sourceLocation = true};
    const auto bands = runDistance(request, {.width = 10, .height = 10}).bands;
    // The timing of threads varies from run to run, so a single agreement would prove little. All
    // bands are compared, since equal distances could hide a different source or direction.
    for (int i = 0; i < 20; ++i)
        ASSERT_EQ(runDistance(request, {.width = 10, .height = 10, .threads = 4}).bands, bands);
}

// --- on the spheroid -------------------------------------------------------------------------------------------------

double metresBetween(double longitude1, double latitude1, double longitude2, double latitude2) {
    geod_geodesic spheroid;
    // The equatorial radius and flattening of WGS 84. The library takes latitude before longitude,
    // the reverse of this function's parameters, and null pointers leave out the azimuths.
    geod_init(&spheroid, 6378137, 1 / 298.257223563);
    double metres;
    geod_inverse(&spheroid, latitude1, longitude1, latitude2, longitude2, &metres, nullptr, nullptr);
    return metres;
}

// The cell size is in degrees. West and north are the outer edges of the raster, so the centre of
// a row lies half a cell further south.
DistanceCase onSpheroid(int width, int height, double cell, double west, double north, Position source) {
    DistanceCase request = marchCase(width, height, {source});
    request.settings.geodesic = true;
    request.settings.cellWidth = request.settings.cellHeight = cell;
    request.settings.west = west;
    request.settings.north = north;
    return request;
}

TEST(FastMarch, MetresOnTheSpheroid) {
    // The raster covers 2.04 degrees of latitude, so the source lies at -0.02 degrees in the first
    // case and at 59.98 in the second, where a column is only half as wide in metres.
    for (const double north : {1.0, 61.0}) {
        SCOPED_TRACE(north);
        const int n = 51, middle = n / 2;
        const double cell = 0.04;
        const DistanceResults results = runDistance(onSpheroid(n, n, cell, 10, north, {middle, middle}));
        EXPECT_FALSE(results.valueWarning);
        for (int row = 0; row < n; ++row)
            for (int column = 0; column < n; ++column) {
                // Only the difference in longitude matters on a spheroid, so the source can be put
                // at longitude 0 although the raster starts at 10.
                const double exact = metresBetween(0, north - (middle + 0.5) * cell, (column - middle) * cell,
                                                   north - (row + 0.5) * cell);
                const double third = 1600;  // of a cell
                EXPECT_NEAR(results.distance()[row * n + column], exact, third) << column << ' ' << row;
            }
    }
}

TEST(FastMarch, GoesAroundTheWorld) {
    // Cells of 5 degrees. From the easternmost column, the westernmost ones are near across the seam.
    DistanceCase request = onSpheroid(72, 9, 5, -180, 22.5, {71, 4});
    request.settings.outputs.localDirection = true;
    // Without wrapping, the front has to cross 69 columns, or 345 degrees, instead of 3 columns
    // across the seam.
    EXPECT_GT(runDistance(request).distance()[4 * 72 + 2], 3e7);
    request.settings.wrapAround = true;
    for (const bool withFactors : {false, true}) {
        // The margin and the direction raster stay in the request, so the case without factors has
        // to run first.
        if (withFactors) {
            request.settings.margin = 4;
            request.bind(Input::horizontal, rasterOf(request.settings.raster, [](int, int) { return -1; }));
        }
        // With a width of 30, the source lies in the last of three blocks and the checked cell in
        // the first, so the front has to pass the seam between blocks.
        for (const int width : {72, 30}) {
            SCOPED_TRACE(testing::Message() << width << ' ' << withFactors);
            const DistanceResults results = runDistance(request, {.width = width});
            EXPECT_NEAR(results.distance()[4 * 72 + 2], metresBetween(0, 0, 15, 0), 2000);
            // The way back leads west over the seam, although the source's column number is
            // larger.
            EXPECT_EQ(results.bands.at(Output::localDirection)[0][4 * 72 + 2], 270);
        }
    }
}

}  // namespace
}  // namespace vexa::fmm
