/*
 * Runs the raster operations on small synthetic rasters and compares their outputs with slow but
 * direct reference computations, with values known from geometry, or with runs on other cuts of
 * the same raster. The helpers supply ground, zones and expected results, in which none marks a
 * cell without data. Many tests go through runOperation; others fill a property set, bind an
 * operation and execute it by hand, to look at its errors, notices, progress, threads and leftover
 * files. Bind comes before Execute, and block size or memory are changed between the two.
 */
#include <vexa/data_elements.h>
#include <vexa/job_listeners.h>

#include "operation/test_operation.h"

#include "platform/core/test_persisted.h"
#include "platform/geometry/geodesy.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/nodata.h"
#include "platform/tables/table.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <filesystem>
#include <functional>
#include <map>
#include <queue>
#include <random>
#include <set>
#include <thread>

namespace vexa {
namespace {

// Random hills with pits, flat areas and missing cells.
Raster landscape(int32_t width, int32_t height, double step, uint32_t seed = 1) {
    std::mt19937 random(seed);
    Raster raster{width, height, {}};
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
            // The sines add at most 45 either way and the noise up to 6, so heights lie from 55 to
            // 151 + 0.1 * x: below 181 with 300 columns, which fits into a byte. Places that a
            // test sets to 5 are therefore the lowest.
            const double hills =
                40 * std::sin(x * 0.05) * std::cos(y * 0.07) + 0.1 * x + 5 * std::sin(x * 0.4 + y * 0.3);
            const double rough = std::uniform_real_distribution(0.0, 6.0)(random);
            // A step of 1 gives whole numbers for integer pixels and many flat areas. Multiples of
            // 0.125 are exact in PT_F32, so results can be compared for equality; multiples of
            // 0.001 aren't.
            raster.cells.push_back(std::round((100 + hills + rough) / step) * step);
        }
    // Twelve squares without data, 0 to 8 cells wide and cut off at the raster's edges. They may
    // overlap, and a size of 0 leaves no hole.
    for (int i = 0; i < 12; ++i) {
        const int32_t x0 = int32_t(random() % uint32_t(width)), y0 = int32_t(random() % uint32_t(height));
        const auto size = int32_t(random() % 9);
        for (int32_t y = y0; y < std::min(height, y0 + size); ++y)
            for (int32_t x = x0; x < std::min(width, x0 + size); ++x) raster.at(x, y) = none;
    }
    return raster;
}

// Steps to the neighbours in the order of the direction codes: k = 0 is east, and k grows
// clockwise, as rows count downwards. Code 1 << k stands for step k, for example 4 for south (k =
// 2) and 64 for north (k = 6).
constexpr int32_t dx[] = {1, 1, 0, -1, -1, -1, 0, 1}, dy[] = {0, 1, 1, 1, 0, -1, -1, -1};

// A simple priority flood as reference: water spreads from the lowest cell reached so far.
Raster filled(const Raster& surface) {
    Raster levels = surface;
    std::vector<bool> seen(surface.cells.size());
    using Entry = std::tuple<double, int32_t, int32_t>;
    std::priority_queue<Entry, std::vector<Entry>, std::greater<>> queue;
    for (int32_t y = 0; y < surface.height; ++y)
        for (int32_t x = 0; x < surface.width; ++x) {
            // Cells at the edge of the raster or beside a missing cell can drain away, so they
            // keep their height and start the flood.
            bool outlet = false;
            for (int k = 0; k < 8; ++k) outlet |= !surface.hasData(x + dx[k], y + dy[k]);
            if (!surface.hasData(x, y) || !outlet) continue;
            queue.push({surface.at(x, y), x, y});
            seen[size_t(y) * size_t(surface.width) + size_t(x)] = true;
        }
    while (!queue.empty()) {
        const auto [level, x, y] = queue.top();
        queue.pop();
        for (int k = 0; k < 8; ++k) {
            const int32_t c = x + dx[k], r = y + dy[k];
            // A cell is marked when it is first reached, not when it is taken from the queue.
            // Since levels leave the queue in rising order, the first neighbour to reach a cell is
            // the lowest, and its level is final.
            if (!surface.hasData(c, r) || seen[size_t(r) * size_t(surface.width) + size_t(c)]) continue;
            seen[size_t(r) * size_t(surface.width) + size_t(c)] = true;
            // Water at 7 raises a cell of 5 to 7, while a cell of 9 keeps its 9 and passes that
            // on.
            levels.at(c, r) = std::max(level, surface.at(c, r));
            queue.push({levels.at(c, r), c, r});
        }
    }
    return levels;
}

// The reference knows no blocks, so each cut has to give the same levels, also on several threads
// and with the state in files. Levels can be compared for equality, because heights are multiples
// of 1 or 0.125 and filling only picks among them.
TEST(Operations, Filling_raises_each_cell_to_where_its_water_spills) {
    for (const rstPixelType type : {PT_S16, PT_F32, PT_F64}) {
        const Raster surface = landscape(150, 110, type == PT_S16 ? 1 : 0.125);
        const Raster expected = filled(surface);
        for (const Cut& cut : {Cut{}, Cut{50}, Cut{7, 4}, Cut{50, 4, 0}})
            EXPECT_EQ(runOperation(classes::FillOperation, {{"Surface", object(surface, type)}}, {"Fill"}, cut)["Fill"],
                      expected)
                << type << " in blocks of " << cut.block;
    }
}

// The missing cells hold NaN here instead of none, and have to act just like them: as outlets
// beside which the flood starts, and as gaps in the result. NaN is unequal to everything, itself
// included, so no comparison with a NoData value finds it.
TEST(Operations, What_is_no_number_is_no_data) {
    const Raster surface = landscape(60, 50, 0.125);
    Raster unmarked = surface;
    for (double& cell : unmarked.cells)
        if (cell == none) cell = std::numeric_limits<double>::quiet_NaN();
    EXPECT_EQ(runOperation(classes::FillOperation, {{"Surface", object(unmarked, PT_F32)}}, {"Fill"})["Fill"],
              filled(surface));
}

// Blocks should follow the way a file stores its pixels. In strips, a block of 1024 columns would
// need whole rows of 5000 pixels, and the blocks beside it would need them again; blocks that span
// all columns avoid that. Bind alone decides the grid, so nothing is executed here.
TEST(Operations, Rows_of_a_file_are_read_once) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("rows_");
    for (const auto& [tiled, width] : {std::pair("TILED=YES", 1024), {"TILED=NO", 5000}}) {
        const std::string path = folder + "/" + tiled + ".tif";
        RasterWriter(path, formatNamed("TIFF"), {.columns = 5000, .rows = 3000, .options = {tiled}}).finish();
        const Ref<IPropertySet> arguments = newPropertySet();
        setProperty(arguments.get(), "Surface", path);
        setProperty(arguments.get(), "Fill", folder + "/fill.tif");
        const auto operation = create<IBellmanOperation>(classes::FillOperation);
        check(operation->Bind(arguments.get()));
        EXPECT_EQ(operation.query<IOperationWork>()->work().grid().blockWidth, width);
    }
}

// Undoes code = 1 << k. Other values give -1, such as 0 or a sum of codes like 3.
int directionOf(double code) {
    for (int k = 0; k < 8; ++k)
        if (code == 1 << k) return k;
    return -1;
}
// The last cell with data on the flow path from here; nothing if the path is a loop.
std::optional<std::pair<int32_t, int32_t>> endOfWay(const Raster& codes, int32_t x, int32_t y) {
    // Each cell has just one next cell, so a path that goes on for more steps than the raster has
    // cells has visited one twice and goes round forever.
    for (size_t steps = 0; steps <= codes.cells.size(); ++steps) {
        const int k = directionOf(codes.at(x, y));
        if (k < 0 || !codes.hasData(x + dx[k], y + dy[k])) return std::pair(x, y);
        x += dx[k];
        y += dy[k];
    }
    return std::nullopt;
}

// Filling leaves no pit, so from each cell a path must lead off the data without climbing. Three
// things are checked: the path has an end, the end points at a missing cell or beyond the raster,
// and the first step doesn't go up. Steps may be level, since filled pits are flat.
TEST(Operations, Water_on_a_filled_surface_always_finds_its_way_off) {
    const Raster surface = filled(landscape(90, 70, 1));
    const Raster codes = runOperation(classes::FlowDirectionOperation, {{"Surface", object(surface, PT_F32)}},
                                      {"Direction"})["Direction"];
    for (int32_t y = 0; y < codes.height; ++y)
        for (int32_t x = 0; x < codes.width; ++x) {
            ASSERT_EQ(codes.hasData(x, y), surface.hasData(x, y));
            if (!codes.hasData(x, y)) continue;
            const auto end = endOfWay(codes, x, y);
            ASSERT_TRUE(end) << x << ' ' << y;
            // endOfWay also stops at a cell without a direction. Such a stop would be a pit, so
            // the last cell must have a code.
            const int k = directionOf(codes.at(end->first, end->second));
            ASSERT_GE(k, 0);
            ASSERT_FALSE(surface.hasData(end->first + dx[k], end->second + dy[k])) << x << ' ' << y;
            const int here = directionOf(codes.at(x, y));
            ASSERT_TRUE(!surface.hasData(x + dx[here], y + dy[here]) ||
                        surface.at(x + dx[here], y + dy[here]) <= surface.at(x, y));
        }
}

// A plane that falls by 0.1 per unit of length towards the given angle, counted counterclockwise
// from east. Drop must be 10, in percent, whatever the angle. The centre (4, 4) is read, far from
// the edges, where neighbours are missing.
TEST(Operations, The_slope_of_a_plane_has_its_angle_and_its_drop) {
    for (int degrees = 0; degrees < 360; degrees += 20) {
        const double cosine = std::cos(degrees * M_PI / 180), sine = std::sin(degrees * M_PI / 180);
        Raster plane{9, 9, {}};
        // y counts downwards, hence the minus before its share: at 90 degrees the plane falls
        // towards row 0.
        for (int y = 0; y < 9; ++y)
            for (int x = 0; x < 9; ++x) plane.cells.push_back(1000 - 0.1 * 30 * (x * cosine - y * sine));
        auto results = runOperation(classes::FlowDirectionOperation, {{"Surface", object(plane, PT_F64, 30)}},
                                    {"Dinfinity", "Drop"});
        EXPECT_NEAR(results["Dinfinity"].at(4, 4), degrees, 1e-3);
        EXPECT_NEAR(results["Drop"].at(4, 4), 10, 1e-4);
        // The single direction is checked where the plane falls along an axis. In steps of 20,
        // that leaves 0 and 180 degrees: 180 gives k = (8 - 4) % 8 = 4, west.
        if (degrees % 90 != 0) continue;
        results = runOperation(classes::FlowDirectionOperation, {{"Surface", object(plane, PT_F64, 30)}},
                               {"Direction", "Drop"});
        EXPECT_NEAR(results["Drop"].at(4, 4), 10, 1e-4);
        EXPECT_EQ(directionOf(results["Direction"].at(4, 4)), (8 - degrees / 45) % 8);
    }
}

// A degree isn't a metre: heights in degrees would all be cliffs, down which nothing is split.
TEST(Operations, Flow_is_split_in_degrees_as_in_metres) {
    const Raster ground = landscape(60, 40, 0.001, 3);
    // second is the size of a cell in degrees, metres its length along the equator, about 30.92 m.
    // Both grids describe the same ground, so directions and shares must agree exactly, and Drop
    // within 1e-3.
    constexpr double second = 1 / 3600.0, metres = second * M_PI / 180 * 6378137;
    const auto run = [&](double cell, int code) {
        const GridGeometry cells{10, 20 * cell, cell, cell, 60, 40};  // the equator in its middle
        return runOperation(classes::FlowDirectionOperation,
                            {{"Surface", object(ground, PT_F64, cells, SpatialReference::fromCode(code))}},
                            {"Direction", "Drop", "MFD", "Partition"});
    };
    auto inDegrees = run(second, 4326), inMetres = run(metres, 32631);
    for (const char* name : {"Direction", "MFD", "Partition"}) EXPECT_EQ(inDegrees[name], inMetres[name]) << name;
    for (size_t i = 0; i < ground.cells.size(); ++i)
        ASSERT_NEAR(inDegrees["Drop"].cells[i], inMetres["Drop"].cells[i], 1e-3);
}

// The reference computes the slope to each of the eight neighbours with the true distance between
// cells. With cells of 10 by 30, a fall of 3 is a slope of 0.3 to the east, but 0.1 to the south.
TEST(Operations, Water_takes_the_steepest_way_between_oblong_cells) {
    const Raster ground = landscape(60, 40, 0.001, 3);
    for (const auto& [width, height] : {std::pair(10.0, 30.0), {30.0, 10.0}, {10.0, 10.0}}) {
        auto results = runOperation(classes::FlowDirectionOperation,
                                    {{"Surface", object(ground, PT_F64, width, height)}}, {"Direction", "Drop"});
        // The outermost cells are left out, because the heights of all eight neighbours are read,
        // whatever inside says.
        for (int32_t y = 1; y < 39; ++y)
            for (int32_t x = 1; x < 59; ++x) {
                double most = 0, taken = 0;
                bool inside = ground.hasData(x, y);
                const int way = directionOf(results["Direction"].at(x, y));
                for (int k = 0; k < 8; ++k) {
                    inside = inside && ground.hasData(x + dx[k], y + dy[k]);
                    const double slope =
                        (ground.at(x, y) - ground.at(x + dx[k], y + dy[k])) / std::hypot(dx[k] * width, dy[k] * height);
                    most = std::max(most, slope);
                    if (k == way) taken = slope;
                }
                if (!inside || most == 0) continue;
                // Compares slopes instead of directions, so either way is right where two are
                // equally steep. Drop is in percent, with a tolerance of 0.05 percent of itself.
                ASSERT_EQ(taken, most) << x << ' ' << y;
                ASSERT_NEAR(results["Drop"].at(x, y), 100 * most, 0.05 * most);
            }
    }
}

TEST(Operations, What_drains_into_a_cell_is_counted_and_named) {
    Raster codes = runOperation(classes::FlowDirectionOperation, {{"Surface", object(landscape(80, 60, 1), PT_F32)}},
                                {"Direction"})["Direction"];
    // Builds a loop of 2 x 2 cells: (40, 30) flows east, (41, 30) south, (41, 31) west and (40,
    // 31) north again. Cells that drain into it have no end, so their results aren't compared.
    for (int i = 0; i < 4; ++i) codes.at(40 + (i == 1 || i == 2), 30 + i / 2) = std::array{1, 4, 16, 64}[size_t(i)];
    Raster counts{codes.width, codes.height, std::vector<double>(codes.cells.size())};
    std::map<std::pair<int32_t, int32_t>, double> basins;
    for (int32_t y = 0; y < codes.height; ++y)
        for (int32_t x = 0; x < codes.width; ++x) {
            if (!codes.hasData(x, y)) {
                counts.at(x, y) = none;
                continue;
            }
            int32_t c = x, r = y;
            // The cell adds 1 to each cell further down its path but not to itself, so a spring
            // has a count of 0. The limit on steps stops walks in the loop.
            for (size_t steps = 0; steps < codes.cells.size(); ++steps) {
                const int k = directionOf(codes.at(c, r));
                if (k < 0 || !codes.hasData(c + dx[k], r + dy[k])) break;
                c += dx[k];
                r += dy[k];
                ++counts.at(c, r);
            }
        }
    const Arguments arguments{{"Direction", object(codes, PT_U8)}};
    const Raster sums =
        runOperation(classes::FlowAccumulationOperation, arguments, {"Accumulation"}, {16, 4})["Accumulation"];
    const Raster watersheds = runOperation(classes::WatershedOperation, arguments, {"Watershed"}, {16, 4})["Watershed"];
    const Raster heavy{codes.width, codes.height, std::vector<double>(codes.cells.size(), 1e9)};
    EXPECT_THROW(
        runOperation(classes::FlowAccumulationOperation,
                     {{"Direction", object(codes, PT_U8)}, {"Raster", object(heavy, PT_F64)}, {"PIXELTYPE", 8}},
                     {"Accumulation"}),
        Failure);
    for (int32_t y = 0; y < codes.height; ++y)
        for (int32_t x = 0; x < codes.width; ++x) {
            if (!codes.hasData(x, y)) {
                ASSERT_FALSE(sums.hasData(x, y) || watersheds.hasData(x, y));
                continue;
            }
            const auto end = endOfWay(codes, x, y);
            if (!end) continue;
            ASSERT_EQ(sums.at(x, y), counts.at(x, y)) << x << ' ' << y;
            // The numbers of the basins are up to the operation, so the label is compared with
            // that at the end of the path.
            ASSERT_EQ(watersheds.at(x, y), watersheds.at(end->first, end->second)) << x << ' ' << y;
        }
}

// Zones in patches, with scattered single cells and missing cells.
Raster patches(int32_t width, int32_t height) {
    std::mt19937 random(5);
    Raster raster{width, height, {}};
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
            const auto patch = int32_t(3 + 3 * std::sin(x * 0.11 + 2 * std::sin(y * 0.05)) * std::cos(y * 0.09));
            // One cell in 12 gets a random value from 0 to 6, of the rest one in 40 is missing,
            // and the others belong to the patch. So zones have specks and holes.
            raster.cells.push_back(random() % 12 == 0 ? double(random() % 7) : random() % 40 == 0 ? none : patch);
        }
    return raster;
}

// Finds the nearest source of each cell by trying all cells, for three results at once: Nibble
// takes the value of the nearest cell in the mask, and Expand grows zones 2 and 5 by 3 cells, or
// shrinks them by as much if Expand is false.
TEST(Operations, Cells_take_the_value_of_the_nearest_source) {
    const Raster zones = patches(60, 45);
    Raster mask{60, 45, std::vector<double>(2700, none)};
    for (int i = 0; i < 40; ++i) mask.at(i * 53 % 60, i * 31 % 45) = 1;
    Raster nibbled = zones, grown = zones, shrunk = zones;
    for (int32_t y = 0; y < 45; ++y)
        for (int32_t x = 0; x < 60; ++x) {
            using Rank = std::tuple<int32_t, int32_t, double>;
            constexpr double nothing = -1e9;
            // Ranks compare from left to right: squared distance, then a tie-breaker, then the
            // lowest value. For Nibble, a tie goes to the smaller a + b: of two cells at a squared
            // distance of 25, (5, 0) with 5 beats (3, 4) with 7. The 10 for growing and shrinking
            // means that nothing was found, since 3 cells reach to 9.
            Rank nibble{1 << 30, 0, 0}, grow{10, 0, 0}, shrink{10, 0, 0};
            for (int32_t r = 0; r < 45; ++r)
                for (int32_t c = 0; c < 60; ++c) {
                    const int32_t a = std::abs(c - x), b = std::abs(r - y);
                    // Missing cells take part as the lowest value, so they win ties and can be
                    // copied; put turns them back into none.
                    const double value = zones.hasData(c, r) ? zones.at(c, r) : nothing;
                    if (mask.hasData(c, r)) nibble = std::min(nibble, Rank{a * a + b * b, a + b, value});
                    if (value == 2 || value == 5) grow = std::min(grow, Rank{a * a + b * b, 0, value});
                    else shrink = std::min(shrink, Rank{a * a + b * b, 0, value});
                }
            const auto put = [&](Raster& raster, const Rank& rank) {
                raster.at(x, y) = std::get<2>(rank) == nothing ? none : std::get<2>(rank);
            };
            // Nibble leaves missing cells alone, while zones grow over them. A cell that is a
            // source itself has distance 0 and keeps its value.
            if (zones.hasData(x, y)) put(nibbled, nibble);
            if (std::get<0>(grow) <= 9) put(grown, grow);
            if (std::get<0>(shrink) <= 9) put(shrunk, shrink);
        }
    const Variant raster = object(zones, PT_U8);
    EXPECT_EQ(runOperation(classes::NibbleOperation, {{"Raster", raster}, {"Mask", object(mask, PT_U8)}},
                           {"Nibble"})["Nibble"],
              nibbled);
    for (const bool expands : {true, false})
        EXPECT_EQ(runOperation(classes::ExpandOperation,
                               {{"Raster", raster}, {"ZoneList", "2, 5"}, {"NumCells", 3}, {"Expand", expands}},
                               {"OutputDataset"})["OutputDataset"],
                  expands ? grown : shrunk);
}

// Each output is compared with a search through all sources. Heights of 30 and 4.7 at a width of
// 10 make the cells oblong, and a maximum of 60 leaves cells out of reach, where all outputs must
// be none.
TEST(Operations, Distances_lead_straight_to_the_nearest_source) {
    Raster sources{70, 50, std::vector<double>(3500, none)};
    // The 25 values are all different, since 7 and 25 share no factor. So the value is enough to
    // decide between equally near sources: the lower one wins.
    for (int i = 0; i < 25; ++i) sources.at(i * 53 % 70, i * 31 % 50) = i * 7 % 25 + 1;
    for (const double height : {10.0, 30.0, 4.7})
        for (const double most : {1e9, 60.0})
            for (const Cut& cut : {Cut{}, Cut{25, 4}}) {
                const Arguments arguments{{"Source", object(sources, PT_U8, 10, height)},
                                          {"MaximumDistance", most},
                                          {"LocalDirectionAsBand", true}};
                auto results = runOperation(classes::DistanceOperation, arguments,
                                            {"Distance", "LocalDirection", "Allocation", "GlobalDirection"}, cut);
                for (int32_t y = 0; y < 50; ++y)
                    for (int32_t x = 0; x < 70; ++x) {
                        std::tuple<double, double, int32_t, int32_t> nearest{1e99, 0, 0, 0};
                        for (int32_t r = 0; r < 50; ++r)
                            for (int32_t c = 0; c < 70; ++c)
                                if (sources.hasData(c, r)) {
                                    const double far = 100.0 * (c - x) * (c - x) + height * height * (r - y) * (r - y);
                                    nearest = std::min(nearest, {far, sources.at(c, r), r, c});
                                }
                        const auto [square, value, r, c] = nearest;
                        const bool reached = std::sqrt(square) <= most;
                        // The bearing of the source as seen from the cell, clockwise from north:
                        // east is 90. atan2 gives -90 for west, which becomes 270. A source due
                        // north gives 0 and becomes 360, because 0 is kept for the source cell
                        // itself.
                        double direction = std::atan2((c - x) * 10, (y - r) * height) * 180 / M_PI;
                        if (direction <= 0 && square > 0) direction += 360;
                        ASSERT_EQ(results["Allocation"].at(x, y), reached ? value : none) << x << ' ' << y;
                        ASSERT_FLOAT_EQ(float(results["Distance"].at(x, y)), reached ? float(std::sqrt(square)) : none);
                        ASSERT_FLOAT_EQ(float(results["LocalDirection"].at(x, y)), reached ? float(direction) : none);
                        ASSERT_NEAR(results["GlobalDirection"].at(x, y), reached ? direction : none, 0.5);
                    }
            }
}

TEST(Operations, Distances_on_the_ground_know_no_seam) {
    // A raster from 0 to 360 degrees, with sources on both sides of its seam.
    Raster sources{36, 18, std::vector<double>(648, none)};
    for (const auto& [x, y, value] : {std::tuple{1, 8, 1}, {33, 7, 2}, {17, 13, 3}, {19, 3, 4}, {18, 3, 5}})
        sources.at(x, y) = value;
    const Variant raster = object(sources, PT_U8, {0, 90, 10, 10, 36, 18}, SpatialReference::fromCode(4326));
    for (const Cut& cut : {Cut{}, Cut{7, 4}}) {
        auto results = runOperation(classes::DistanceOperation, {{"Source", raster}, {"DistanceMethod", "GEODESIC"}},
                                    {"Distance", "Allocation", "LocalDirection"}, cut);
        for (int32_t y = 0; y < 18; ++y)
            for (int32_t x = 0; x < 36; ++x) {
                const auto place = [](int32_t column, int32_t row) {
                    return Coord{column * 10 + 5.0, 85 - row * 10.0};
                };
                std::pair<double, double> nearest{1e99, 0};
                for (int32_t r = 0; r < 18; ++r)
                    for (int32_t c = 0; c < 36; ++c)
                        if (sources.hasData(c, r))
                            nearest = std::min(nearest,
                                               {geodesicBetween(place(x, y), place(c, r)).distance, sources.at(c, r)});
                ASSERT_FLOAT_EQ(float(results["Distance"].at(x, y)), float(nearest.first)) << x << ' ' << y;
                ASSERT_EQ(results["Allocation"].at(x, y), nearest.second) << x << ' ' << y;
            }
        // The centre of column 35 lies at 355 degrees, and the source in column 1 at 15, so it is
        // 20 degrees to the east. The way follows a geodesic, which starts slightly north of 90.
        EXPECT_NEAR(results["LocalDirection"].at(35, 8), 90, 1);   // across the seam
        EXPECT_NEAR(results["LocalDirection"].at(19, 5), 360, 0);  // exactly north
        EXPECT_EQ(results["LocalDirection"].at(19, 3), 0);
    }
    // Without sources no cell has a distance, which must not end in an error.
    const Raster nothing{36, 18, std::vector<double>(648, none)};
    const Variant open = object(nothing, PT_U8, {0, 90, 10, 10, 36, 18}, SpatialReference::fromCode(4326));
    EXPECT_EQ(runOperation(classes::DistanceOperation, {{"Source", open}, {"DistanceMethod", "GEODESIC"}},
                           {"Distance"})["Distance"],
              nothing);
}

// With the same cost of 3 in all cells, the cheapest way is the geodesic, so the distance must be
// 3 times its length. 3 percent leave room for paths that are found from cell to cell.
TEST(Operations, Costs_accumulate_around_the_world) {
    Raster sources{180, 90, std::vector<double>(16200, none)}, costs{180, 90, std::vector<double>(16200, 3)};
    sources.at(2, 30) = 1;
    sources.at(100, 50) = 2;
    const GridGeometry grid{0, 90, 2, 2, 180, 90};
    const auto reference = SpatialReference::fromCode(4326);
    const Arguments arguments{{"Source", object(sources, PT_U8, grid, reference)},
                              {"Cost", object(costs, PT_U8, grid, reference)},
                              {"DistanceMethod", "GEODESIC"}};
    for (const Cut& cut : {Cut{}, Cut{60, 4}}) {
        auto results =
            runOperation(classes::ZhaoDistanceOperation, arguments, {"Distance", "Allocation", "GlobalDirection"}, cut);
        // The source at column 2 lies at 5 degrees east. Column 176 lies at 353 degrees, 12
        // degrees away across the seam, while the way through the raster would be 348.
        for (const auto& [x, y] : {std::pair{176, 30}, {170, 50}, {20, 20}, {160, 45}}) {
            const double far = 3 * geodesicBetween({x * 2 + 1.0, 89 - y * 2.0}, {5, 29}).distance;
            EXPECT_NEAR(results["Distance"].at(x, y), far, far * 0.03) << x << ' ' << y;
            EXPECT_EQ(results["Allocation"].at(x, y), 1);
        }
        // Two places on the same northern latitude are joined by a geodesic that bends towards the
        // pole, so it starts a little north of east.
        EXPECT_NEAR(results["GlobalDirection"].at(176, 30), 88, 2);
        EXPECT_NEAR(results["GlobalDirection"].at(110, 50), 270, 8);
    }
}

// Dijkstra's algorithm as reference, over steps to the eight neighbours. The operation has to find
// the same costs when UseNetworkDistance limits it to such steps; without it, the costs are
// compared with a formula.
TEST(Operations, Accumulated_costs_are_those_of_the_cheapest_way) {
    std::mt19937 random(3);
    Raster costs = landscape(90, 70, 1), sources{90, 70, std::vector<double>(6300, none)}, least = sources;
    for (double& cost : costs.cells)
        if (cost != none) cost = 1 + random() % 9;
    using Entry = std::pair<double, std::pair<int32_t, int32_t>>;
    std::priority_queue<Entry, std::vector<Entry>, std::greater<>> queue;
    for (const auto& [x, y] : {std::pair{5, 60}, {80, 8}, {41, 33}}) {
        sources.at(x, y) = x;
        if (costs.hasData(x, y)) queue.push({0, {x, y}});
    }
    while (!queue.empty()) {
        const auto [far, at] = queue.top();
        const auto [x, y] = at;
        queue.pop();
        // A cell may be queued several times; the first entry to come out is the cheapest, and
        // later ones are skipped.
        if (least.at(x, y) != none) continue;
        least.at(x, y) = far;
        // A step costs its length times the mean cost of its two cells: a diagonal step of 14.14
        // between costs of 2 and 4 adds 42.4.
        for (int k = 0; k < 8; ++k)
            if (costs.hasData(x + dx[k], y + dy[k]))
                queue.push({far + 10 * std::hypot(dx[k], dy[k]) * (costs.at(x, y) + costs.at(x + dx[k], y + dy[k])) / 2,
                            {x + dx[k], y + dy[k]}});
    }
    Arguments arguments{{"Source", object(sources, PT_U8, 10)}, {"Cost", object(costs, PT_F32, 10)}};
    for (const Cut& cut : {Cut{}, Cut{30, 4}, Cut{30, 4, 0}}) {
        arguments["UseNetworkDistance"] = true;
        const Raster found = runOperation(classes::ZhaoDistanceOperation, arguments, {"Distance"}, cut)["Distance"];
        for (size_t i = 0; i < found.cells.size(); ++i) ASSERT_FLOAT_EQ(float(found.cells[i]), float(least.cells[i]));

        // Without the network, paths may have any direction. Up and down the slope, distances are two and a half times
        // as long.
        Raster slope{60, 60, {}}, start{60, 60, std::vector<double>(3600, none)};
        // i / 60 is the row. Each row rises by 10 * sqrt(5.25) over a width of 10, so a step along
        // the slope is 10 * sqrt(1 + 5.25) = 25 long.
        for (int i = 0; i < 3600; ++i) slope.cells.push_back(i / 60 * 10 * std::sqrt(5.25));
        start.at(30, 30) = 7;
        auto results = runOperation(classes::ZhaoDistanceOperation,
                                    {{"Source", object(start, PT_U8, 10)},
                                     {"Cost", object(Raster{60, 60, std::vector<double>(3600, 2)}, PT_U8, 10)},
                                     {"Surface", object(slope, PT_F64, 10)},
                                     {"SourceCharacteristics", "StartCost=50, CostMultiplier=3"}},
                                    {"Distance", "Allocation", "GlobalDirection", "SourceLocation"}, cut);
        for (const auto& [x, y] : {std::pair{3, 30}, {30, 55}, {50, 12}, {10, 51}}) {
            // 50 to start, then the length on the slope times the cost of 2 and the multiplier of
            // 3. For (3, 30), in the row of the source, that is 50 + 60 * 27 = 1670.
            const double far = 50 + 3 * 2 * 10 * std::hypot(x - 30, 2.5 * (y - 30));
            EXPECT_NEAR(results["Distance"].at(x, y), far, far * 0.03) << x << ' ' << y;
            EXPECT_EQ(results["Allocation"].at(x, y), 7);
            EXPECT_EQ(results["SourceLocation"].at(x, y), 30);
        }
        EXPECT_EQ(results["GlobalDirection"].at(3, 30), 90);
    }
}

TEST(Operations, Cleaned_boundaries_lose_what_is_thin) {
    // Puts a square of one value into a raster of another and returns what becomes of its corner
    // cell. more is a copy, so the arguments of the caller can serve again.
    const auto clean = [](double around, double inside, int32_t size, Arguments more = {}) {
        Raster raster{15, 15, std::vector<double>(225, around)};
        for (int32_t y = 5; y < 5 + size; ++y)
            for (int32_t x = 5; x < 5 + size; ++x) raster.at(x, y) = inside;
        more["Raster"] = object(raster, PT_U8);
        return runOperation(classes::BoundaryCleanOperation, more, {"OutputDataset"})["OutputDataset"].at(5, 5);
    };
    // With two runs, single cells vanish, whether their value is lower or higher than that around
    // them. With one run (NumberOfRuns is false), the 9 stays. A square of 5 x 5 cells, or of 3 x
    // 3 missing cells, is thick enough to stay.
    EXPECT_EQ(clean(5, 1, 1), 5);
    EXPECT_EQ(clean(5, 9, 1), 5);
    EXPECT_EQ(clean(5, 9, 1, {{"NumberOfRuns", false}}), 9);
    EXPECT_EQ(clean(5, 9, 5), 9);
    EXPECT_EQ(clean(5, none, 1), 5);
    EXPECT_EQ(clean(5, none, 3), none);
    EXPECT_EQ(clean(none, 5, 1), none);
    // The keys 10 and 20 are mapped to 2 and 1 for sorting. With them, 10 prevails whether it is
    // the single cell or its surroundings. A value without a key, such as 30, is an error.
    const Arguments sorted{{"NumberOfRuns", false}, {"SortType", 2}, {"RemapKeys", "10, 20"}, {"RemapValues", "2, 1"}};
    EXPECT_EQ(clean(10, 20, 1, sorted), 10);
    EXPECT_EQ(clean(20, 10, 1, sorted), 10);
    EXPECT_THROW(clean(10, 30, 1, sorted), Failure);
}

// For hosts, 1 is a way to say true, which means two runs.
TEST(Operations, One_run_of_BoundaryClean_can_be_written_as_1) {
    // runs goes into the set as text and is read back after binding, so the result tells what
    // binding made of it: BindWritten has to turn 1 into false, while after Bind it still reads as
    // true.
    const auto runsIn = [](bool isWritten, const std::string& runs) {
        ScratchFileHelper scratch;
        const Ref<IPropertySet> arguments = newPropertySet();
        setProperty(arguments.get(), "Raster", object(landscape(9, 9, 1), PT_U8));
        setProperty(arguments.get(), "OutputDataset", scratch.makeFolder("clean_") + "/clean.tif");
        setProperty(arguments.get(), "NumberOfRuns", runs);
        const auto operation = create<IBellmanOperation>(classes::BoundaryCleanOperation);
        check(isWritten ? operation.query<IBellmanOperationHelp>()->BindWritten(arguments.get())
                        : operation->Bind(arguments.get()));
        return property(arguments.get(), "NumberOfRuns").as<bool>() ? 2 : 1;
    };
    EXPECT_EQ(runsIn(true, "1"), 1);
    EXPECT_EQ(runsIn(true, "2"), 2);
    EXPECT_EQ(runsIn(true, "true"), 2);
    EXPECT_EQ(runsIn(false, "1"), 2);
}

TEST(Operations, Depressions_are_found_measured_and_connected) {
    // Three conical pits in an inclined plane. The smallest one is filtered out.
    Raster surface{120, 80, {}};
    struct Pit {
        int32_t x, y, radius;
        double depth;
    };
    // With cells of 2 x 2, the areas are about 1257, 804 and 113, so MinArea = 250 leaves out the
    // third.
    const Pit pits[] = {{30, 30, 10, 20}, {62, 41, 8, 9}, {90, 12, 3, 12}};
    for (int32_t y = 0; y < 80; ++y)
        for (int32_t x = 0; x < 120; ++x) {
            double height = 100 - 0.01 * x;
            for (const Pit& pit : pits) {
                const double away = std::hypot(x - pit.x, y - pit.y);
                // A cone: the full depth at the centre, nothing at the rim. In the first pit, a
                // cell 5 from the centre lies 20 * (1 - 5 / 10) = 10 below the plane.
                if (away < pit.radius) height -= pit.depth * (1 - away / pit.radius);
            }
            surface.cells.push_back(height);
        }
    surface.at(118, 60) = 60;  // a hole at the edge of the raster, the only cells below the deepest pit
    surface.at(119, 60) = 60;
    surface.at(50, 25) = 10;  // a quarry that is masked out
    Raster roads{120, 80, std::vector<double>(9600, none)}, mask = roads;
    mask.at(50, 25) = 1;
    for (int32_t x = 0; x < 120; ++x) roads.at(x, 64) = 1;
    roads.at(30, 30) = 1;  // a road at the bottom of a pit, far from its rim

    std::string first;
    for (const Cut& cut : {Cut{}, Cut{32, 4}, Cut{25, 1, 0}}) {
        ScratchFileHelper scratch;
        const std::string path = scratch.makeFolder("depressions_") + "/found.gpkg";
        // Fill holds the number of the depression for each cell, not a height. MaxRoadDistance
        // differs between the cuts, 50 or 1000; both exceed the distances from the two pits to a
        // road, so the tables must still be equal.
        const Raster ids = runOperation(classes::LocateDepressionsOperation,
                                        {{"Surface", object(surface, PT_F32, 2)},
                                         {"Depressions", path},
                                         {"ConnectionPoints", path},
                                         {"Mask", object(mask, PT_U8, 2)},
                                         {"Roads", object(roads, PT_U8, 2)},
                                         {"MaxRoadDistance", cut.threads == 4 ? 50 : 1000},
                                         {"MinArea", 250}},
                                        {"Fill"}, cut)["Fill"];
        EXPECT_EQ(ids.at(90, 12), none);
        EXPECT_EQ(ids.at(0, 0), none);
        const Table table = Database::open(path, Database::read).table("Depressions");
        ASSERT_EQ(table.count(), 2);
        EXPECT_EQ(Database::open(path, Database::read).table("ConnectionPoints").count(), 4);
        std::string all;
        Row row;
        for (Cursor rows = table.search(); rows.readNext(row);) {
            const auto value = [&](const char* name) {
                return numberOf(row.values[size_t(table.schema().find(name))]);
            };
            const Pit& pit = value("Value") == ids.at(30, 30) ? pits[0] : pits[1];
            EXPECT_EQ(ids.at(pit.x, pit.y), value("Value"));
            EXPECT_EQ(value("Count"), std::ranges::count(ids.cells, value("Value")));
            EXPECT_NEAR(value("Min"), 100 - 0.01 * pit.x - pit.depth, 1e-4);
            // A cell covers 2 x 2 units. The volume is that of a cone, area * depth / 3: about
            // 8378 for the first pit. The wide tolerances allow for the rim, which cells can only
            // approximate.
            const double area = M_PI * pit.radius * pit.radius * 4;
            EXPECT_NEAR(value("Area"), area, 0.25 * area);
            EXPECT_NEAR(value("Volume"), area * pit.depth / 3, 0.15 * area * pit.depth / 3);

            // The expected values, by brute force.
            double lower = 1e9, other = 1e9, road = 1e9;
            for (int32_t y = 0; y < 80; ++y)
                for (int32_t x = 0; x < 120; ++x) {
                    if (ids.at(x, y) != value("Value")) continue;
                    for (int32_t r = 0; r < 80; ++r)
                        for (int32_t c = 0; c < 120; ++c) {
                            const double far = 2 * std::hypot(c - x, r - y);
                            if (roads.hasData(c, r)) road = std::min(road, far);
                            // Heights are compared as floats, since the operation got them as
                            // PT_F32; in doubles, cells could differ that are equal to it.
                            if (!mask.hasData(c, r) && float(surface.at(c, r)) < float(surface.at(pit.x, pit.y)))
                                lower = std::min(lower, far);
                            if (ids.at(c, r) != none && ids.at(c, r) != value("Value")) other = std::min(other, far);
                        }
                }
            EXPECT_NEAR(value("DistConn"), lower, 1e-6);
            EXPECT_NEAR(value("DeprDist"), other, 1e-6);
            EXPECT_NEAR(value("RoadDist"), road, 1e-6);
            // The text of all rows in their order, so a cut that changes a value or the order of
            // the rows is noticed.
            for (const Value& cell : row.values) all += textOf(cell) + ' ';
        }
        if (first.empty()) first = all;
        EXPECT_EQ(all, first) << "in blocks of " << cut.block;
    }
}

// A pit of 7 x 7 cells in a plain. There are deeper holes 10 columns to its right, and 6 rows above it.
TEST(Operations, Depressions_are_measured_on_the_ground) {
    // The same pit on different maps. Code 2263 counts in US survey feet, so 10 units are 3.048006
    // m. The last three lie close to latitudes 0, 65 and -65: there 0.001 degrees of longitude
    // shrink from 111.3 m to 47.2 m, while those of latitude hardly change.
    const struct {
        int32_t reference;
        double top, width, height;         // in units of the map
        double groundWidth, groundHeight;  // in metres
    } cases[] = {{32633, 5e6, 1, 3, 1, 3},
                 {32633, 5e6, 5, 2, 5, 2},
                 {2263, 2e5, 10, 10, 3.048006, 3.048006},
                 {4326, 0.025, 0.001, 0.001, 111.3195, 110.5743},
                 {4326, 65.025, 0.001, 0.001, 47.1755, 111.4926},
                 {4326, -64.975, 0.001, 0.001, 47.1755, 111.4926}};
    Raster ground{50, 50, std::vector<double>(2500, 100)};
    // The pit fills columns and rows 22 to 28 and is 5 deep. The holes lie 38 - 28 = 10 columns
    // and 22 - 16 = 6 rows from its edge.
    for (int32_t y = 22; y < 29; ++y)
        for (int32_t x = 22; x < 29; ++x) ground.at(x, y) = 95;
    ground.at(38, 25) = ground.at(25, 16) = 90;
    for (const auto& one : cases) {
        ScratchFileHelper scratch;
        const std::string path = scratch.makeFolder("depressions_") + "/found.gpkg";
        const GridGeometry grid{10, one.top, one.width, one.height, 50, 50};
        runOperation(classes::LocateDepressionsOperation,
                     {{"Surface", object(ground, PT_F32, grid, SpatialReference::fromCode(one.reference))},
                      {"Depressions", path}},
                     {"Fill"});
        const Table table = Database::open(path, Database::read).table("Depressions");
        Row row;
        ASSERT_TRUE(table.search().readNext(row));
        const auto isNear = [&](const char* name, double expected) {
            EXPECT_NEAR(numberOf(row.values[size_t(table.schema().find(name))]) / expected, 1, 1e-4)
                << name << " in " << one.reference << " at " << one.top;
        };
        isNear("Area", 49 * one.groundWidth * one.groundHeight);
        isNear("Volume", 49 * 5 * one.groundWidth * one.groundHeight);
        // Which hole is nearer depends on the cells: with 1 x 3 m it is the right one at 10 m
        // instead of 18, with 5 x 2 m the upper one at 12 m instead of 50.
        isNear("DistConn", std::min(10 * one.groundWidth, 6 * one.groundHeight));
    }
}

// Two flat places at a height of 5, of 6 x 6 and 9 x 9 cells, lie below all else, so there is no
// lower cell to connect them to, and they are left out with a notice. MinArea = 60 drops the one
// with 36 cells beforehand, so that case counts 1 instead of 2.
TEST(Operations, Depressions_tell_what_was_left_out) {
    Raster heights = landscape(100, 80, 1);
    for (const auto& [left, size] : {std::pair(5, 6), std::pair(85, 9)})  // the lowest places, equally deep
        for (int32_t i = 0; i < size * size; ++i) heights.at(left + i % size, 40 + i / size) = 5;
    const Variant ground = object(heights, PT_F32);
    const std::string lowest = "Depressions that were left out, as no cell of the raster lies lower: ";
    const struct {
        Arguments limits;
        std::vector<std::string> notices;
    } cases[] = {
        {{}, {"762", "769", "770", lowest + "2"}},
        {{{"MinDepth", 0.5}, {"MinArea", 60}}, {"762", "768 minimum depth and minimum area", "770", lowest + "1"}},
        {{{"MaxConnectionDistance", 30}}, {"762", "771", lowest + "2"}},
        {{{"MinDepth", 1e6}}, {"762", "10800"}},
    };
    for (const auto& [limits, expected] : cases) {
        ScratchFileHelper scratch;
        const std::string folder = scratch.makeFolder("depressions_");
        // The table is given as a data element, whose path goes through the file to the table. The
        // last check looks for it under that name.
        const auto pits = create<IDataElement>(classes::DETable);
        check(pits->put_CatalogPath(Bstr(folder + "/found.gpkg/pits")));
        const Ref<IPropertySet> arguments = newPropertySet();
        setProperty(arguments.get(), "Surface", ground);
        setProperty(arguments.get(), "Depressions", Variant(pits));
        setProperty(arguments.get(), "Fill", folder + "/fill.tif");
        for (const auto& [name, value] : limits) setProperty(arguments.get(), name, value);
        const auto operation = create<IBellmanOperation>(classes::LocateDepressionsOperation);
        check(operation->Bind(arguments.get()));
        check(create<IBellman>(classes::Bellman)->Execute(operation.get(), nullptr, nullptr));
        std::vector<std::string> notices;
        // Codes expected once in each case. erase finds each of them a single time, so a repeated
        // one lands among the notices, as does any other; at the end, none may be left.
        std::set<int32_t> stages{691, 754, 755, 756, 757, 759};
        for (const auto& notice : operation.query<IOperationWork>()->work().notices())
            if (!stages.erase(notice.code))
                notices.push_back((notice.code ? std::to_string(notice.code) : notice.text) +
                                  (notice.values.size() > 1 ? " " + notice.values[0] : ""));
        EXPECT_TRUE(stages.empty());
        EXPECT_EQ(notices, expected);
        EXPECT_TRUE(Database::open(folder + "/found.gpkg", Database::read).has("pits"));
    }
}

// Bind has to refuse incomplete arguments by itself, with the code of the case. Nothing is
// executed here.
TEST(Operations, What_is_missing_has_its_code) {
    const Variant raster = object(landscape(9, 9, 1), PT_F32);
    const struct {
        Guid operation;
        Arguments arguments;
        HRESULT code;
    } cases[] = {
        {classes::FillOperation, {{"Fill", "a.tif"}}, E_INPUT_RASTER},
        {classes::FillOperation, {{"Surface", raster}}, E_OUTPUT_RASTER},
        {classes::FlowDirectionOperation, {{"Surface", raster}}, E_INVALIDARG},
        {classes::DistanceOperation, {{"Distance", "a.tif"}}, E_INVALIDARG},
        {classes::DistanceOperation, {{"Source", raster}}, E_OUTPUT_RASTER},
        {classes::ZhaoDistanceOperation, {{"Source", raster}, {"Distance", "a.tif"}}, E_INVALIDARG},
    };
    for (const auto& [operation, arguments, code] : cases) {
        const Ref<IPropertySet> set = newPropertySet();
        for (const auto& [name, value] : arguments) setProperty(set.get(), name, value);
        EXPECT_EQ(create<IBellmanOperation>(operation)->Bind(set.get()), code) << &code - &cases[0].code;
    }
}

// The text of both tables and the raster of numbers must be the same for all cuts. The first cut,
// a single block, serves as the reference.
TEST(Operations, Depressions_dont_depend_on_how_the_raster_is_cut) {
    const Variant ground = object(landscape(300, 200, 1), PT_F32);
    std::string first;
    Raster whole;
    for (const Cut& cut : {Cut{}, Cut{100, 8}, Cut{64, 1}, Cut{33, 8, 0}}) {
        ScratchFileHelper scratch;
        const std::string path = scratch.makeFolder("depressions_") + "/found.gpkg";
        const Raster ids = runOperation(classes::LocateDepressionsOperation,
                                        {{"Surface", ground}, {"Depressions", path}, {"ConnectionPoints", path}},
                                        {"Fill"}, cut)["Fill"];
        std::string all;
        Row row;
        for (const char* name : {"Depressions", "ConnectionPoints"}) {
            const Table table = Database::open(path, Database::read).table(name);
            // More than 20 rows, so the comparison can't succeed with empty tables.
            EXPECT_GT(table.count(), 20);
            for (Cursor rows = table.search(); rows.readNext(row); all += '\n')
                for (const Value& cell : row.values) all += textOf(cell) + ' ';
        }
        if (first.empty()) {
            first = all;
            whole = ids;
        }
        EXPECT_EQ(all, first) << "in blocks of " << cut.block;
        EXPECT_EQ(ids, whole) << "in blocks of " << cut.block;
    }
}

// Angles are rounded where they are stored as radians, or compressed with losses. A trace of water that flows back must not
// end a river.
TEST(Operations, Rounded_angles_lead_to_the_same_rivers) {
    // Filled ground has no pits, so its rivers run on to the edge of the data, and the greatest
    // sum is that of a whole river.
    const Raster ground = runOperation(classes::FillOperation, {{"Surface", object(landscape(80, 60, 1), PT_F32)}},
                                       {"Fill"})["Fill"],
                 angles = runOperation(classes::FlowDirectionOperation, {{"Surface", object(ground, PT_F32)}},
                                       {"Dinfinity"})["Dinfinity"];
    // Returns the greatest accumulation after the angles have been turned by off. Values below 0
    // aren't turned.
    const auto greatest = [&](double off) {
        Raster rounded = angles;
        for (double& angle : rounded.cells)
            if (angle >= 0) angle += off;
        const Raster sums = runOperation(classes::FlowAccumulationOperation, {{"Direction", object(rounded, PT_F32)}},
                                         {"Accumulation"}, {32, 2})["Accumulation"];
        return std::ranges::max(sums.cells);
    };
    const double whole = greatest(0);
    for (const double off : {2e-5, -2e-5, 0.004}) EXPECT_NEAR(greatest(off), whole, whole / 1000) << off;
}

// The shares of divided flow look like direction codes.
TEST(Operations, Split_flow_is_followed_or_refused) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("split_") + "/", weights = folder + "weights.tif",
                      parts = folder + "parts.tif";
    runOperation(classes::FlowDirectionOperation,
                 {{"Surface", object(landscape(30, 20, 1), PT_S16)}, {"MFD", weights}, {"Partition", parts}}, {});
    const auto follow = [](const Guid& operation, const std::string& directions, const char* result) {
        runOperation(operation, {{"Direction", directions}}, {result});
    };
    // Accumulation can follow the partition, but must refuse the shares of MFD. Watershed refuses
    // even the partition, as it needs a single next cell for each cell.
    EXPECT_NO_THROW(follow(classes::FlowAccumulationOperation, parts, "Accumulation"));
    EXPECT_THROW(follow(classes::FlowAccumulationOperation, weights, "Accumulation"), Failure);
    EXPECT_THROW(follow(classes::WatershedOperation, parts, "Watershed"), Failure);
}

// Height values must not be mistaken for direction codes.
TEST(Operations, Heights_are_no_directions) {
    Raster heights = landscape(30, 20, 0.5), ways{30, 20, std::vector<double>(600, 1)};
    // Lifts all heights above 255, the sum of all eight codes, so no cell can pass for a code.
    for (double& cell : heights.cells) cell = cell == none ? none : cell + 300;
    Raster codes = ways, sums = ways;
    for (size_t i = 0; i < ways.cells.size(); ++i) {
        // % binds before <<, so the cells run through the eight codes in turn.
        codes.cells[i] = 1 << i % 8;
        // Whole numbers from 1 to 254, as they occur where several codes are added.
        sums.cells[i] = double(i * 37 % 254 + 1);
    }
    for (const rstPixelType type : {PT_S16, PT_S32, PT_F32}) {
        const auto follow = [&](const Guid& operation, const Raster& directions, const char* result) {
            runOperation(operation, {{"Direction", object(directions, type)}}, {result});
        };
        EXPECT_THROW(follow(classes::FlowAccumulationOperation, heights, "Accumulation"), Failure) << type;
        if (isInteger(type)) {
            EXPECT_THROW(follow(classes::WatershedOperation, heights, "Watershed"), Failure) << type;
        }
        Raster holed = ways;
        holed.at(3, 4) = holed.at(9, 9) = 32767;  // an undeclared NoData value
        EXPECT_NO_THROW(follow(classes::FlowAccumulationOperation, holed, "Accumulation")) << type;
    }
    // Heights of low land could all be codes, like those of flat areas; and codes could be taken for angles.
    const struct {
        Raster raster;
        rstPixelType type;
        bool isTaken;
    } cases[] = {{landscape(30, 20, 1), PT_U8, false},
                 {landscape(30, 20, 1), PT_S32, false},
                 {sums, PT_U8, true},
                 {codes, PT_S16, true},
                 {codes, PT_F32, false}};
    // The range of values alone doesn't decide: PT_U8 heights from 55 on are refused, while sums
    // of codes in the same type are taken. Codes in PT_F32 are refused too, since accumulation
    // reads real numbers as angles.
    for (const auto& [raster, type, isTaken] : cases) {
        const Arguments arguments{{"Direction", object(raster, type)}};
        bool taken = true;
        try {
            runOperation(classes::FlowAccumulationOperation, arguments, {"Accumulation"});
        } catch (const Failure&) {
            taken = false;
        }
        EXPECT_EQ(taken, isTaken) << type;
    }
}

TEST(Operations, A_raster_without_a_place_gives_results_without_one) {
    ScratchFileHelper scratch;
    for (const bool isPlaced : {false, true}) {  // in degrees, while the other raster has pixel coordinates
        const std::string folder = scratch.makeFolder("unplaced_"), path = folder + "/heights.tif";
        NewRaster shape{.columns = 9, .rows = 7};
        if (isPlaced) {
            // Left edge, cell width, 0, top edge, 0 and negative cell height. The first cell has
            // its centre at 0, 0 and is one degree wide, so these numbers look much like pixel
            // coordinates; the result must still keep them exactly.
            shape.transform = {-0.5, 1, 0, 0.5, 0, -1};
            shape.reference = SpatialReference::fromCode(4326);
        }
        RasterWriter(path, formatNamed("TIFF"), shape).finish();
        const Ref<IPropertySet> arguments = newPropertySet();
        setProperty(arguments.get(), "Surface", path);
        setProperty(arguments.get(), "Fill", folder + "/fill.tif");
        const auto operation = create<IBellmanOperation>(classes::FillOperation);
        check(operation->Bind(arguments.get()));
        check(create<IBellman>(classes::Bellman)->Execute(operation.get(), nullptr, nullptr));
        EXPECT_EQ(RasterSource::open(folder + "/fill.tif")->info()->transform, shape.transform);
    }
}

// Compares runs with a single block, with small blocks, on several threads, and with all state in files.
TEST(Operations, Results_dont_depend_on_how_the_raster_is_cut) {
    const Raster ground = landscape(300, 200, 1), fine = landscape(300, 200, 0.001, 7);
    const Variant surface = object(ground, PT_S16), smooth = object(fine, PT_F32);
    auto flow = runOperation(classes::FlowDirectionOperation, {{"Surface", smooth}}, {"Direction", "Dinfinity"});
    const Variant directions = object(flow["Direction"], PT_U8), angles = object(flow["Dinfinity"], PT_F32);
    Raster holes = flow["Direction"], points{300, 200, std::vector<double>(60000, none)}, weights = ground;
    for (int32_t x = 60; x < 150; ++x) holes.at(x, 99 + x % 3) = 0;  // a long sink across many blocks
    // A loop of flow through all blocks.
    for (int32_t i = 20; i < 180; ++i) {
        // Row 20 flows east, column 180 south, row 180 west and column 20 north. Together that is
        // a loop of 4 * 160 = 640 cells, far more than the 13 up to which Watershed tests for
        // loops directly, so its pieces have to be joined across blocks.
        holes.at(i, 20) = 1;
        holes.at(180, i) = 4;
        holes.at(i + 1, 180) = 16;
        holes.at(20, i + 1) = 64;
    }
    // 60 different cells, since 37 and 300 have no common factor. The values run from 1 to 50, so
    // ten of them appear twice and belong to two places.
    for (int i = 0; i < 60; ++i) points.at(i * 37 % 300, i * 91 % 200) = i % 50 + 1;
    const Variant sinks = object(holes, PT_S16), zones = object(patches(300, 200), PT_U8);
    Raster streams =
        runOperation(classes::FlowAccumulationOperation, {{"Direction", directions}}, {"Accumulation"})["Accumulation"];
    for (double& cell : streams.cells) cell = cell >= 12 ? 1 : none;

    struct Case {
        Guid operation;
        Arguments arguments;
        std::vector<std::string> outputs;
    };
    const std::vector<Case> cases = {
        {classes::FillOperation, {{"Surface", surface}}, {"Fill"}},
        {classes::FillOperation, {{"Surface", smooth}, {"ZLIMIT", 4.0}}, {"Fill"}},
        {classes::FillOperation, {{"Surface", surface}, {"Mask", object(points, PT_U8)}}, {"Fill"}},
        {classes::FlowDirectionOperation, {{"Surface", object(filled(ground), PT_S16)}}, {"Direction", "Drop"}},
        {classes::FlowDirectionOperation, {{"Surface", surface}, {"ForceFlow", true}}, {"Direction", "Dinfinity"}},
        {classes::FlowAccumulationOperation,
         {{"Direction", sinks}, {"Raster", object(weights, PT_F32)}},
         {"Accumulation"}},
        {classes::FlowAccumulationOperation, {{"Direction", angles}}, {"Accumulation"}},
        {classes::SinkOperation, {{"Direction", sinks}}, {"Sink"}},
        {classes::WatershedOperation, {{"Direction", sinks}}, {"Watershed"}},
        {classes::WatershedOperation, {{"Direction", directions}, {"Sink", object(points, PT_U8)}}, {"Watershed"}},
        {classes::StreamLinkOperation, {{"Direction", directions}, {"Raster", object(streams, PT_U8)}}, {"Stream"}},
        {classes::FlowDistanceOperation,
         {{"Direction", directions}, {"Surface", smooth}, {"Sink", object(points, PT_U8)}, {"Type", "HORIZONTAL"}},
         {"Distance"}},
        {classes::FlowDistanceOperation,
         {{"Direction", angles},
          {"Surface", smooth},
          {"Sink", object(points, PT_U8)},
          {"StatisticsType", "WEIGHTED_MEAN"}},
         {"Distance"}},
        {classes::BoundaryCleanOperation, {{"Raster", zones}}, {"OutputDataset"}},
        {classes::ExpandOperation,
         {{"Raster", zones}, {"ZoneList", "1, 4"}, {"NumCells", 5}, {"Expand", true}},
         {"OutputDataset"}},
        {classes::ExpandOperation, {{"Raster", zones}, {"ZoneList", "1, 4"}, {"NumCells", 2}}, {"OutputDataset"}},
        {classes::NibbleOperation, {{"Raster", zones}, {"Mask", object(points, PT_U8)}}, {"Nibble"}},
        {classes::DistanceOperation,
         {{"Source", object(points, PT_U8, 10, 30)}, {"Value", object(ground, PT_S16, 10, 30)}},
         {"Distance", "LocalDirection", "Allocation"}},
        {classes::ZhaoDistanceOperation,
         {{"Source", object(points, PT_U8)},
          {"Cost", object(fine, PT_F32)},
          {"Surface", smooth},
          {"Vertical", smooth},
          {"VerticalFactor", "Kind=2 Zero=1 Coefficient=0.01 Low=-80 Hi=80"},
          {"UseNetworkDistance", true}},
         {"Distance", "Allocation", "LocalDirection", "Backlink"}},
        {classes::ZhaoDistanceOperation,
         {{"Source", object(points, PT_U8)}, {"Cost", object(fine, PT_F32)}, {"Surface", smooth}},
         {"Distance", "Allocation", "LocalDirection"}},
        {classes::ZhaoDistanceOperation,  // many cells are equally near to two sources
         {{"Source", object(points, PT_U8)}, {"Cost", object(Raster{300, 200, std::vector<double>(60000, 2)}, PT_U8)}},
         {"Distance", "Allocation", "LocalDirection", "SourceLocation"}},
        {classes::NibbleOperation, {{"Raster", zones}, {"Mask", object(points, PT_U8)}, {"Zone", zones}}, {"Nibble"}},
    };
    for (size_t i = 0; i < cases.size(); ++i) {
        const auto& [operation, arguments, outputs] = cases[i];
        const auto whole = runOperation(operation, arguments, outputs);
        for (const std::string& name : outputs) {
            const auto& cells = whole.at(name).cells;
            // Demands more than 20 cells with data that differ from the first cell, so an empty or
            // constant output can't make the comparison pass.
            EXPECT_GT(std::ranges::count_if(cells, [&](double cell) { return cell != none && cell != cells[0]; }), 20)
                << name;
        }
        for (const Cut& cut : {Cut{100}, Cut{100, 4}, Cut{33, 4, 0}})
            for (const auto& [name, raster] : runOperation(operation, arguments, outputs, cut)) {
                // Reports the first differing cell by its index, counted row by row, and goes on
                // with the other outputs. Column and row are index % 300 and index / 300.
                const auto [a, b] = std::ranges::mismatch(raster.cells, whole.at(name).cells);
                if (a != raster.cells.end())
                    ADD_FAILURE() << "case " << i << ": " << name << " in blocks of " << cut.block << " at cell "
                                  << a - raster.cells.begin() << ": " << *a << " instead of " << *b;
            }
    }
}

// One operation is bound once and executed three times, while the set of arguments changes in
// between. Each run must read NumCells and the output path anew, or else it would repeat the
// first.
TEST(Operations, Each_run_follows_its_arguments) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("again_") + "/";
    Raster zones{9, 9, std::vector<double>(81, 1)};
    zones.at(4, 4) = 2;
    const Ref<IPropertySet> arguments = newPropertySet();
    setProperty(arguments.get(), "Raster", object(zones, PT_U8));
    setProperty(arguments.get(), "ZoneList", "2");
    setProperty(arguments.get(), "Expand", true);
    const auto operation = create<IBellmanOperation>(classes::ExpandOperation);
    for (const int32_t cells : {1, 2, 3}) {
        const std::string path = folder + std::to_string(cells) + ".tif";
        setProperty(arguments.get(), "NumCells", cells);
        setProperty(arguments.get(), "OutputDataset", path);
        if (cells == 1) check(operation->Bind(arguments.get()));
        check(create<IBellman>(classes::Bellman)->Execute(operation.get(), nullptr, nullptr));
        // The zone starts as the cell (4, 4). Grown by 3, it reaches column 7 and not yet column
        // 8, the last one.
        EXPECT_EQ(read(path).at(4 + cells, 4), 2);
        EXPECT_EQ(read(path).at(5 + cells, 4), 1);
    }
}

// The set is changed and bound to a second operation before the first one has run. Each must then
// keep the surface and the path that it was bound with, although the test above wants changes to
// be followed when one operation has the set to itself.
TEST(Operations, One_set_binds_several_before_they_run) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("bound_") + "/";
    const Ref<IPropertySet> arguments = newPropertySet();
    std::map<std::string, Ref<IBellmanOperation>> operations;
    for (const int32_t height : {1, 2}) {
        const std::string path = folder + std::to_string(height) + ".tif";
        setProperty(arguments.get(), "Surface", object({3, 3, std::vector<double>(9, height)}, PT_U8));
        setProperty(arguments.get(), "Fill", path);
        check((operations[path] = create<IBellmanOperation>(classes::FillOperation))->Bind(arguments.get()));
    }
    for (const auto& [path, operation] : operations) {
        check(create<IBellman>(classes::Bellman)->Execute(operation.get(), nullptr, nullptr));
        // Starts at 1, so the check can't pass unless the call stores 0.
        uint32_t megabytes = 1;  // rounded up
        check(operation.query<IBellmanOperationMetrics>()->get_ActualTempMB(&megabytes));
        EXPECT_EQ(megabytes, 0u) << "such a small state needs no files";
    }
    for (const int32_t height : {1, 2}) EXPECT_EQ(read(folder + std::to_string(height) + ".tif").at(1, 1), height);
}

// A progress bar that stands at 40 percent when an operation gets it, like one that a caller has
// moved already. It records positions and messages. The calls to step, show, hide or set a step
// value fail, and operations must manage without them.
class Bar final : public Object<Bar, IStepProgressor> {
public:
    int32_t least = 0, greatest = 100;
    std::vector<int32_t> positions{40};
    std::vector<std::string> texts;

    HRESULT put_Message(BSTR text) override { return texts.push_back(bstrToUtf8(text)), S_OK; }
    HRESULT get_Message(BSTR*) override { return E_NOTIMPL; }
    HRESULT Step() override { return E_NOTIMPL; }
    HRESULT Show() override { return E_NOTIMPL; }
    HRESULT Hide() override { return E_NOTIMPL; }
    PROPERTY(int32_t, MinRange, least);
    PROPERTY(int32_t, MaxRange, greatest);
    HRESULT put_StepValue(int32_t) override { return E_NOTIMPL; }
    HRESULT get_StepValue(int32_t*) override { return E_NOTIMPL; }
    // Positions are kept as percentages of the current range, so they can be compared even if the
    // range changes: 50 of 200 is stored as 25.
    HRESULT put_Position(int32_t value) override { return positions.push_back(value * 100 / greatest), S_OK; }
    HRESULT get_Position(int32_t* value) override { return give(value, positions.back()); }
};

// Progress must start from 40, never go back, pass through the middle and end at 100. The last
// case has blocks of 1000, so a single one holds the whole raster, and progress must come from
// within it.
TEST(Operations, Bars_go_on_from_where_they_stand) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("bars_") + "/";
    const Raster ground = landscape(300, 200, 1);
    Raster source{300, 200, std::vector<double>(60000, none)};
    source.at(20, 30) = 1;
    const struct {
        Guid operation;
        Arguments arguments;
        int32_t block;
        size_t texts;
    } cases[] = {
        {classes::LocateDepressionsOperation,
         {{"Surface", object(ground, PT_S16)}, {"Depressions", folder + "pits.gpkg"}, {"Fill", folder + "pits.tif"}},
         50,
         6},
        {classes::ZhaoDistanceOperation,
         {{"Source", object(source, PT_U8)}, {"Cost", object(ground, PT_S16)}, {"Distance", folder + "far.tif"}},
         64,
         0},
        {classes::ZhaoDistanceOperation,
         {{"Source", object(source, PT_U8)}, {"Cost", object(ground, PT_S16)}, {"Distance", folder + "whole.tif"}},
         1000,
         0}};
    for (const auto& [id, given, block, texts] : cases) {
        const Ref<IPropertySet> arguments = newPropertySet();
        for (const auto& [name, value] : given) setProperty(arguments.get(), name, value);
        const auto operation = create<IBellmanOperation>(id);
        check(operation->Bind(arguments.get()));
        operation.query<IOperationWork>()->work().blockSize = block;
        const auto cancel = create<ITrackCancel>(classes::TrackCancel);
        const Ref<Bar> bar = make<Bar>();
        check(cancel->putref_Progressor(bar.get()));
        check(create<IBellman>(classes::Bellman)->Execute(operation.get(), nullptr, cancel.get()));
        EXPECT_TRUE(std::ranges::is_sorted(bar->positions)) << block;
        // A jump from 40 to 100 at the end would be sorted, too; this asks for a step in between.
        EXPECT_TRUE(std::ranges::any_of(bar->positions, [](int32_t at) { return at > 45 && at < 95; })) << block;
        EXPECT_EQ(bar->positions.back(), 100) << block;
        EXPECT_EQ(bar->texts.size(), texts);
    }
}

class Notes final : public Object<Notes, ILog> {
public:
    std::string all;
    HRESULT AddMessage(int32_t level, int32_t code, BSTR text) override {
        all += std::to_string(level) + ' ' + std::to_string(code) + ' ' + bstrToUtf8(text) + '\n';
        return S_OK;
    }
};

class Collection final : public Object<Collection, IGPMessages> {
public:
    std::string all;
    HRESULT Add(IGPMessage*) override { return E_NOTIMPL; }
    HRESULT get_Count(int32_t*) override { return E_NOTIMPL; }
    HRESULT AddMessage(int32_t type, int32_t code, BSTR text) override {
        all += std::to_string(type) + ' ' + std::to_string(code) + ' ' + bstrToUtf8(text) + '\n';
        return S_OK;
    }
};

TEST(Operations, Messages_and_labels_are_stored) {
    const auto message = create<IBellmanMessage>(classes::BellmanMessage);
    const Ref<Notes> notes = make<Notes>();
    // Without a code, the text is sent as it is. Its percent signs must not be taken for
    // placeholders.
    check(message->put_Text(Bstr("100 % of %s")));
    check(message->Post(static_cast<ILog*>(notes.get())));
    check(message->put_Code(762));
    // The same type reaches a log as level 2 and the collection unchanged as 50. The text now
    // comes from code 762, with the first argument filled in.
    check(message->put_Type(50));
    check(message->put_Argument1(Variant("7")));
    check(message->Post(static_cast<ILog*>(notes.get())));
    EXPECT_EQ(notes->all, "3 0 100 % of %s\n2 762 Found 7 depressions.\n");
    const Ref<Collection> collection = make<Collection>();
    check(message->Post(static_cast<IGPMessages*>(collection.get())));
    EXPECT_EQ(collection->all, "50 762 Found 7 depressions.\n");
    checkPersisted(message);

    const auto table = create<IBellmanTable>(classes::BellmanTable);
    int32_t other = 0;
    // Links lead from a higher label to a lower one. 9 gets 6; linking 4 and 9 then goes on from 9
    // to 6 and gives 6 the 4, while 9 keeps its 6. A label linked with itself gets no entry, so 4
    // isn't found.
    check(table->Link(9, 6));
    check(table->Link(4, 9));
    check(table->Link(4, 4));
    EXPECT_EQ(table->Find(9, &other), S_OK);
    EXPECT_EQ(other, 6);
    EXPECT_EQ(table->Find(6, &other), S_OK);
    EXPECT_EQ(other, 4);
    EXPECT_EQ(table->Find(4, &other), S_FALSE);
    EXPECT_EQ(table->Add(9, 5), S_FALSE);
    checkPersisted(table);

    // Labels that a table has already are kept when others are loaded.
    const auto more = create<IBellmanTable>(classes::BellmanTable);
    const Ref<IBlobStream> stored = newMemoryStream();
    check(table.query<IPersistStream>()->Save(stored.get(), false));
    check(stored->Seek(0, IStream::FromStart, nullptr));
    // This table has its own entry for 9, which must outlast the stored one, while 6 is new and is
    // taken over.
    check(more->Add(9, 1));
    check(more.query<IPersistStream>()->Load(stored.get()));
    EXPECT_EQ(more->Find(9, &other), S_OK);
    EXPECT_EQ(other, 1);
    EXPECT_EQ(more->Find(6, &other), S_OK);
    EXPECT_EQ(other, 4);
}

// Pixels can't be read from some row on, and each read is reported.
class BrokenSource final : public PixelSource {
public:
    // whenRead is called by the threads that read, possibly several at once, so it has to guard
    // what it shares.
    BrokenSource(int32_t from, std::function<void()> whenRead) : from_(from), whenRead_(std::move(whenRead)) {}
    Origin originOf(int32_t) const override { return {}; }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }

private:
    void readInside(int32_t, const CellArea& area, std::span<const Plane> planes, Resampling) const override {
        whenRead_();
        // An area may end right at from_: with 200, rows 160 to 199 can be read, and an area that
        // includes row 200 fails. With 400 or more, no read within the raster fails. The read has
        // been reported by then, so failing reads count, too.
        if (area.row + area.rows > from_) fail(STG_E_READFAULT, "The disk is broken.");
        for (const Plane& plane : planes) {
            fillPlane(plane, 1);
            plane.mask.setAll();
        }
    }
    const std::shared_ptr<const SourceShape> shape_ =
        std::make_shared<const SourceShape>(SourceShape{{0, 400, 1, 1, 400, 400}, {}, {{PT_F32, {}}}});
    const int32_t from_;
    const std::function<void()> whenRead_;
};

TEST(Operations, Callers_allow_threads) {
    ScratchFileHelper scratch;
    std::mutex mutex;
    std::set<std::thread::id> readers;
    const Ref<SourceObject> surface = make<SourceObject>();
    surface->bands = {std::make_shared<BrokenSource>(400,
                                                     [&] {
                                                         // The wait keeps a thread busy long enough for
                                                         // others to take a block; a single thread could
                                                         // otherwise finish them all. It comes before the
                                                         // lock, or the threads would wait one after another.
                                                         std::this_thread::sleep_for(std::chrono::milliseconds(3));
                                                         const std::lock_guard lock(mutex);
                                                         readers.insert(std::this_thread::get_id());
                                                     }),
                      1, 1};
    const Ref<IPropertySet> arguments = newPropertySet();
    setProperty(arguments.get(), "Surface", Variant(Ref<IUnknown>(static_cast<IPixelSource*>(surface.get()))));
    setProperty(arguments.get(), "Fill", scratch.makeFolder("threads_") + "/fill.tif");
    setProperty(arguments.get(), "Threads", 3);
    const auto operation = create<IBellmanOperation>(classes::FillOperation);
    check(operation->Bind(arguments.get()));
    operation.query<IOperationWork>()->work().blockSize = 40;
    check(create<IBellman>(classes::Bellman)->Execute(operation.get(), nullptr, nullptr));
    EXPECT_GT(readers.size(), 1);
}

// Lets runs fail, cancels them or limits their extent, and looks at what they leave behind.
// Temporary files are sent to a folder inside the test's own, so both kinds of leftovers can be
// seen.
TEST(Operations, What_fails_or_is_stopped_leaves_nothing) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("broken_"), temporary = folder + "/temporary",
                      result = folder + "/out.tif";
    std::filesystem::create_directory(temporary);
    // Changes the whole process, so it is taken back at the end of the test.
    setenv("TMPDIR", temporary.c_str(), 1);
    const auto execute = [&](
                             int32_t brokenFrom, ITrackCancel* cancel, const std::function<void()>& whenRead = [] {},
                             IUnknown* extent = nullptr) {
        const Ref<SourceObject> surface = make<SourceObject>();
        surface->bands = {std::make_shared<BrokenSource>(brokenFrom, whenRead), 1, 1};
        const Ref<IPropertySet> arguments = newPropertySet();
        setProperty(arguments.get(), "Surface", Variant(Ref<IUnknown>(static_cast<IPixelSource*>(surface.get()))));
        setProperty(arguments.get(), "Fill", result);
        const auto operation = create<IBellmanOperation>(classes::FillOperation);
        check(operation->Bind(arguments.get()));
        Operation& work = operation.query<IOperationWork>()->work();
        work.blockSize = 40;
        // Without memory for its state, the operation has to put it into files, which gives the
        // cleaning up something to do.
        work.memory = 0;
        const auto engine = create<IBellman>(classes::Bellman);
        check(engine->put_WorkerCount(3));
        return engine->Execute(operation.get(), extent, cancel);
    };
    const auto nothingLeft = [&] {
        // The folder may hold a single entry, the temporary folder itself: neither the result nor
        // a part of it.
        return std::filesystem::is_empty(temporary) &&
               std::distance(std::filesystem::directory_iterator(folder), std::filesystem::directory_iterator()) == 1;
    };
    EXPECT_EQ(execute(200, nullptr), STG_E_READFAULT);
    EXPECT_TRUE(nothingLeft());

    const auto cancel = create<ITrackCancel>(classes::TrackCancel);
    std::atomic<int> reads = 0;
    EXPECT_EQ(execute(400, cancel.get(),
                      [&] {
                          // 400 / 40 = 10 blocks each way make 100 blocks. Cancelled at the 31st
                          // read, the run must stop well before it has gone through all of them,
                          // which the limit of 95 shows.
                          if (++reads > 30) cancel->Cancel();
                          std::this_thread::sleep_for(std::chrono::milliseconds(3));
                      }),
              E_ABORT);
    EXPECT_LT(reads, 95);
    EXPECT_TRUE(nothingLeft());

    const auto extent = create<IEnvelope>(classes::Envelope);
    check(extent->PutCoords(1000, 1000, 1100, 1100));
    EXPECT_EQ(execute(
                  1000, nullptr, [] {}, extent.get()),
              E_INVALIDARG);
    // With the top at 400, y from 390 to 395 means rows 5 to 9. The source is broken from row 300
    // on, so the run can succeed only if it leaves the lower blocks unread.
    check(extent->PutCoords(10, 390, 20, 395));
    EXPECT_EQ(execute(
                  300, nullptr, [] {}, extent.get()),
              S_OK);  // blocks beyond the next tile aren't processed
    const Raster part = read(result);
    // The result is worked out up to the edge of a tile of 256 cells, and empty from there.
    EXPECT_EQ(part.at(255, 255), 1);
    EXPECT_EQ(part.at(256, 0), none);
    unsetenv("TMPDIR");
}

// The extent is given in the raster's own reference and then as a box in degrees around the same
// square. It covers columns and rows 10 to 99, within the first block of 256, so one block has to
// be counted instead of 9. The box in degrees is a little larger, but stays in that block.
TEST(Operations, Extents_may_lie_in_another_reference) {
    const SpatialReference utm = SpatialReference::fromCode(32633);
    const auto degrees = newReference(SpatialReference::fromCode(4326));
    const auto arguments = newPropertySet();
    setProperty(arguments.get(), "Surface",
                object(Raster{600, 600, std::vector<double>(360000, 1)}, PT_U8, {5e5, 5.5e6, 10, 10, 600, 600}, utm));
    setProperty(arguments.get(), "Fill", "never.tif");
    const auto operation = create<IBellmanOperation>(classes::FillOperation);
    check(operation->Bind(arguments.get()));
    operation.query<IOperationWork>()->work().blockSize = 256;
    const auto corner = newEnvelope({500100, 5499000, 501000, 5499900}, newReference(utm).get());
    int32_t blocks = 0;
    for (const auto& extent : {corner, newEnvelope(boxIn(corner.get(), degrees.get()), degrees.get())}) {
        check(create<IBellman>(classes::Bellman)->get_BlockCount(operation.get(), extent.get(), &blocks));
        EXPECT_EQ(blocks, 1);
    }
}

// If writing the tables fails, the finished rasters must be deleted.
TEST(Operations, Rasters_dont_stay_without_their_tables) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("tables_"), path = folder + "/found.gpkg";
    std::once_flag once;
    // Binds an operation whose source calls whenRead at each read, which lets a test act in the
    // middle of a run, when Bind is long done.
    const auto bound = [&](const std::string& tables, const std::string& points,
                           const std::function<void()>& whenRead) {
        const Ref<SourceObject> surface = make<SourceObject>();
        surface->bands = {std::make_shared<BrokenSource>(400, whenRead), 1, 1};
        const Ref<IPropertySet> arguments = newPropertySet();
        setProperty(arguments.get(), "Surface", Variant(Ref<IUnknown>(static_cast<IPixelSource*>(surface.get()))));
        setProperty(arguments.get(), "Fill", folder + "/fill.tif");
        setProperty(arguments.get(), "Depressions", tables);
        setProperty(arguments.get(), "ConnectionPoints", points);
        const auto operation = create<IBellmanOperation>(classes::LocateDepressionsOperation);
        check(operation->Bind(arguments.get()));
        return operation;
    };
    const auto run = [](const Ref<IBellmanOperation>& operation) {
        return create<IBellman>(classes::Bellman)->Execute(operation.get(), nullptr, nullptr);
    };
    const auto makeTable = [&] { Database::open(path, Database::create).createTable("Depressions", {}); };
    // Another run has created the table meanwhile.
    EXPECT_TRUE(failed(run(bound(path, "", [&] { std::call_once(once, makeTable); }))));
    // The raster has to go with the failed run, while the table that someone else made stays.
    EXPECT_FALSE(std::filesystem::exists(folder + "/fill.tif"));
    EXPECT_TRUE(Database::open(path).has("Depressions"));
    // A file that can't be written is reported before the work begins.
    EXPECT_TRUE(failed(run(bound(folder + "/none/found.gpkg", "", [] { ADD_FAILURE(); }))));

    // Two names for the same file. The tables of the first run must be kept when the second run fails.
    const auto twice = bound(folder + "/twice.gpkg", folder + "/./twice.gpkg", [] {});
    EXPECT_EQ(run(twice), S_OK);
    EXPECT_TRUE(Database::open(folder + "/twice.gpkg").has("ConnectionPoints"));
    // The tables exist by now, so the second run fails. It may not clean up what the first run
    // left, neither the tables nor the raster.
    EXPECT_TRUE(failed(run(twice)));
    EXPECT_TRUE(std::filesystem::exists(folder + "/fill.tif"));
}

}  // namespace
}  // namespace vexa
