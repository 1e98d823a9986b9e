// Places given in other cells than the results, or in another reference, must be found at their true position.
#include <vexa/mosaic.h>

#include "operation/test_operation.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

#include <cmath>
#include <random>

namespace vexa {
namespace {

// Checks that operations find sinks, sources and weights at their true place when these come in
// other cells, another reference or a mosaic dataset. Wells scatters numbers over a grid, and its
// marked() works out by plain geometry which result cells they should mark. The tests hand the
// wells to runOperation and compare what it finds with that, or with indices worked out by hand
// where the cells nest or are half a cell off. Except in the test in degrees, the results lie on
// this ground of 1200 m by 900 m, whose column x begins at 500000 + 10x.
const GridGeometry ground{500000, 5500000, 10, 10, 120, 90};

// Numbered wells, counted from 1, in some cells of a grid.
struct Wells {
    Wells(const GridGeometry& grid, int32_t code)
        : grid(grid),
          reference(SpatialReference::fromCode(code)),
          raster{grid.columns, grid.rows, std::vector<double>(static_cast<size_t>(grid.cellCount()), none)} {
        // The fixed seed and the plain remainder below give the same wells on every platform: the
        // standard fixes the numbers of mt19937, but not those of its distributions.
        std::mt19937 random(7);
        // A cell drawn twice keeps the later number, so there can be fewer than 250 wells. Tests
        // must not count on each number being present.
        for (int32_t i = 1; i <= 250; ++i) raster.cells[random() % raster.cells.size()] = i;
    }

    GridGeometry grid;
    SpatialReference reference;
    Raster raster;

    // The result cells that the wells mark: those that contain a well, and those inside of a well's larger cell.
    Raster marked() const {
        // Leads from the wells' reference to that of the results, so TransformReverse takes a
        // result cell's centre back to the wells.
        const Projection way(reference, SpatialReference::fromCode(32633));
        Raster cells{ground.columns, ground.rows, std::vector<double>(static_cast<size_t>(ground.cellCount()), none)},
            nearest = cells;
        // A plain cast would round towards zero and take a position of -0.3, which is outside, for
        // cell 0.
        const auto whole = [](double at) { return static_cast<int32_t>(std::floor(at)); };
        for (int32_t y = 0; y < ground.rows; ++y)
            for (int32_t x = 0; x < ground.columns; ++x) {
                // Catches wells in large cells: one of 35 m can hold the centres of up to 4 by 4
                // result cells. The position may lie outside of the wells' grid, so this relies on
                // hasData to answer false there.
                const Coord at = grid.cellsAt(way.apply(ground.centreOf(x, y), TransformReverse));
                if (raster.hasData(whole(at.x), whole(at.y))) cells.at(x, y) = raster.at(whole(at.x), whole(at.y));
            }
        // Catches wells in small cells, which the pass above can miss: of 16 wells of 2.5 m in a
        // result cell, only one is found from its centre. This pass must come second, so that a
        // well with its own centre in a cell replaces one that merely covers the cell's centre.
        for (int32_t y = 0; y < grid.rows; ++y)
            for (int32_t x = 0; x < grid.columns; ++x) {
                if (!raster.hasData(x, y)) continue;
                const Coord at = ground.cellsAt(way.apply(grid.centreOf(x, y)));
                const int32_t column = whole(at.x), row = whole(at.y);
                if (!cells.holds(column, row)) continue;
                // Measured in result cells from the middle of the cell: a well at column position
                // 3.25 is 0.25 away from the middle at 3.5.
                const double far = std::hypot(at.x - column - 0.5, at.y - row - 0.5);
                // Of several wells in one cell the closest to its middle wins, and of equally
                // close ones the first in row order. With < instead of <= the last of these would
                // win.
                if (nearest.hasData(column, row) && nearest.at(column, row) <= far) continue;
                nearest.at(column, row) = far;
                cells.at(column, row) = raster.at(x, y);
            }
        return cells;
    }
};

struct Places : TestFolder {
    // Writes the wells to a file and makes it the only item of a new mosaic dataset, whose path it
    // returns. The file names are fixed, so a second call in the same test would write to the same
    // files.
    std::string mosaicOf(const Wells& wells) {
        const std::string file = path("wells.tif"), catalog = path("wells.qmd");
        RasterWriter writer(file, formatNamed("TIFF"),
                            {.columns = wells.grid.columns,
                             .rows = wells.grid.rows,
                             .type = PT_S16,
                             .transform = transformOf(wells.grid),
                             .reference = wells.reference,
                             .noData = none});
        const OwnedPlane plane(wells.grid.columns, wells.grid.rows, PT_S16);
        // The plane is as wide as the wells' grid, so one index counts through pixels, mask and
        // cells alike. The mask tells which pixels are wells.
        for (size_t i = 0; i < wells.raster.cells.size(); ++i) {
            static_cast<int16_t*>(plane.plane().pixels)[i] = static_cast<int16_t>(wells.raster.cells[i]);
            plane.plane().mask.put(i, wells.raster.cells[i] != none);
        }
        writer.write(0, 0, {&plane.plane(), 1});
        // The file must be finished before AddItems gets it, as the writer itself lives until the
        // method returns.
        writer.finish();
        const auto mosaic = create<IMosaicDatasetEdit>(classes::MosaicDataset);
        check(mosaic->Create(Bstr(catalog), newReference(wells.reference).get()));
        check(mosaic->AddItems(newStringArray(std::vector{file}).get(), nullptr, nullptr, nullptr));
        return catalog;
    }
};

TEST_F(Places, AreFoundWhereTheyAre) {
    // The finer cells come twice, as a raster and as a mosaic dataset, so a failure of just the
    // latter points to the mosaic. The flat cells of 25 m by 3 m are larger than the result cells
    // in one direction and smaller in the other. Wells beside the raster mark nothing, so there no
    // cell may find a place.
    const struct {
        const char* name;
        Wells wells;
        bool isMosaic = false;
    } kinds[] = {
        {"in the same cells", {ground, 32633}},
        {"in cells beside those", {{499997, 5500004, 10, 10, 121, 91}, 32633}},
        {"in finer cells", {{499990, 5500010, 2.5, 2.5, 490, 370}, 32633}},
        {"in a mosaic dataset", {{499990, 5500010, 2.5, 2.5, 490, 370}, 32633}, true},
        {"in coarser cells", {{499980, 5500040, 35, 35, 40, 30}, 32633}},
        {"in flat cells", {{499980, 5500040, 25, 3, 50, 320}, 32633}},
        {"in another reference", {{932900, 5519500, 10, 10, 160, 130}, 32632}},
        {"in finer cells of another reference", {{932900, 5519500, 3, 3, 530, 430}, 32632}},
        {"in degrees", {{14.9995, 49.6535, 0.00005, 0.00005, 360, 200}, 4326}},
        {"beside the raster", {{900000, 5500000, 10, 10, 50, 50}, 32633}},
    };
    // One raster of ones serves as direction, surface, value and cost. As a direction, 1 leads to
    // the east, which makes each row a separate stream.
    const Variant even =
        object(Raster{120, 90, std::vector<double>(10800, 1)}, PT_S16, ground, SpatialReference::fromCode(32633));
    // The expected result at a cell. The water flows east, to the nearest marked cell `next` with its `value`. Null:
    // only tests for distance 0.
    using Expected = double (*)(int32_t x, int32_t next, double value);
    const struct {
        Guid operation;
        const char *places, *result;
        Arguments others;
        Expected expected;
    } operations[] = {
        {classes::WatershedOperation,
         "Sink",
         "Watershed",
         {{"Direction", even}},
         [](int32_t, int32_t, double value) { return value; }},
        {classes::FlowDistanceOperation,
         "Sink",
         "Distance",
         {{"Direction", even}, {"Surface", even}, {"Type", "HORIZONTAL"}},
         [](int32_t x, int32_t next, double) { return next < 0 ? none : 10.0 * (next - x); }},
        {classes::DistanceOperation, "Source", "Distance", {{"Value", even}}, nullptr},
        {classes::ZhaoDistanceOperation, "Source", "Distance", {{"Cost", even}}, nullptr},
    };
    for (const auto& kind : kinds) {
        const Raster marked = kind.wells.marked();
        const Variant places = kind.isMosaic ? Variant(mosaicOf(kind.wells))
                                             : object(kind.wells.raster, PT_S16, kind.wells.grid, kind.wells.reference);
        for (const auto& one : operations) {
            SCOPED_TRACE(std::string(one.places) + " of " + one.result + " " + kind.name);
            // A copy, since the operation's other arguments are used again for the next kind.
            Arguments arguments = one.others;
            arguments[one.places] = places;
            const Raster found = runOperation(one.operation, arguments, {one.result}, {64, 3})[one.result];
            int32_t wrong = 0;
            for (int32_t y = 0; y < ground.rows; ++y) {
                int32_t next = -1;
                double value = none;
                // Runs against the flow, so that `next` is the closest mark at or east of x. With
                // marks in columns 5 and 9, cell 7 has next = 9 and a distance of 20, cell 3 has
                // next = 5 and also 20, and cell 10 has none.
                for (int32_t x = ground.columns - 1; x >= 0; --x) {
                    if (marked.hasData(x, y)) {
                        next = x;
                        value = marked.at(x, y);
                    }
                    // Without an expected value, the distance must be 0 in the marked cells and
                    // nowhere else. next == x holds just there, because a mark found earlier lies
                    // farther east. Errors are counted, so that a shifted raster gives one failure
                    // and not thousands.
                    wrong += one.expected ? found.at(x, y) != one.expected(x, next, value)
                                          : (found.at(x, y) == 0) != (next == x);
                }
            }
            EXPECT_EQ(wrong, 0);
        }
    }
}

// The same cells from -180 to 180 and from 0 to 360 degrees. The finer ones have their centres on the edges of the results'
// cells, also on the edge where these begin and end.
TEST(PlacesInCells, AreTheSameInAnyTurnOfLongitude) {
    const auto reference = SpatialReference::fromCode(4326);
    // The 180 columns of 2 degrees go around the whole earth, so the first and the last one are
    // neighbours.
    const GridGeometry cells{-180, 20, 2, 2, 180, 20};
    const Variant east = object(Raster{180, 20, std::vector<double>(3600, 1)}, PT_U8, cells, reference);
    const struct {
        Guid operation;
        const char *input, *result;
    } operations[] = {{classes::FlowAccumulationOperation, "Raster", "Accumulation"},
                      {classes::WatershedOperation, "Sink", "Watershed"}};
    for (const GridGeometry& grid : {cells, GridGeometry{-180.5, 20, 1, 2, 360, 20}})
        for (const auto& [operation, input, result] : operations) {
            SCOPED_TRACE(std::string(input) + " in " + std::to_string(grid.columns) + " columns");
            Raster here{grid.columns, grid.rows, {}};
            std::mt19937 random(3);
            // About a quarter of the cells get a number. The largest possible is 7200, so the 9999
            // set below is unique and still fits into 16 bits.
            for (int32_t i = 0; i < grid.cellCount(); ++i) here.cells.push_back(random() % 4 ? none : 1 + i);
            here.at(0, 5) = 9999;  // lies on the edge if the cells are finer
            Raster there = here;
            // Moves the cells by half a turn, and the grid's left edge below moves by the same 180
            // degrees, so each number stays at its place on earth. Column 0 of the coarse grid
            // becomes column 90, which begins at 0 + 90 * 2 = 180 degrees, the same meridian as
            // -180.
            for (int32_t y = 0; y < grid.rows; ++y)
                for (int32_t x = 0; x < grid.columns; ++x)
                    there.at((x + grid.columns / 2) % grid.columns, y) = here.at(x, y);
            GridGeometry turned = grid;
            turned.left += 180;
            const auto run = [&](const Raster& raster, const GridGeometry& place) {
                return runOperation(operation, {{"Direction", east}, {input, object(raster, PT_S16, place, reference)}},
                                    {result}, {64, 2})[result];
            };
            const Raster found = run(there, turned);
            EXPECT_EQ(found, run(here, grid));
            // In the finer grid the centre of column 0 lies at -180 degrees, on the edge between
            // the last result column and the first. Such a centre counts for the cell west of it,
            // hence column 179.
            if (operation == classes::WatershedOperation) EXPECT_EQ(found.at(grid.columns == 360 ? 179 : 0, 5), 9999);
        }
}

// With an offset of half a cell, centres lie exactly on the edges of places.
TEST(PlacesInCells, HalfACellOffEachMarksOne) {
    // The well cell (x + 1, y + 1) has its corner in the middle of result cell (x, y), and its
    // centre on the lower right corner of that cell. If that centre counted for the next cell too,
    // the well would mark more than one.
    const Wells wells({499995, 5500005, 10, 10, 121, 91}, 32633);
    Raster values{120, 90, {}};
    // Each cell has its own number, so a value from a neighbour shows. Counting from 1 also makes
    // each cost positive, which leaves distance 0 to the sources.
    for (int32_t i = 1; i <= 120 * 90; ++i) values.cells.push_back(i);
    const Variant numbers = object(values, PT_S16, ground, wells.reference);
    for (const Guid& operation : {classes::DistanceOperation, classes::ZhaoDistanceOperation}) {
        Arguments arguments{{"Source", object(wells.raster, PT_S16, wells.grid, wells.reference)}, {"Value", numbers}};
        if (operation == classes::ZhaoDistanceOperation) arguments["Cost"] = numbers;
        auto found = runOperation(operation, arguments, {"Distance", "Allocation"});
        int32_t wrong = 0;
        for (int32_t y = 0; y < 90; ++y)
            for (int32_t x = 0; x < 120; ++x) {
                const bool isMarked = wells.raster.hasData(x + 1, y + 1);
                wrong += (found["Distance"].at(x, y) == 0) != isMarked ||
                         (isMarked && found["Allocation"].at(x, y) != values.at(x, y));
            }
        EXPECT_EQ(wrong, 0);
    }
}

// Places get the value at their position, also from a raster with other cell sizes.
TEST(PlacesInCells, HaveTheValuesOfTheirSpots) {
    const Wells wells({500000, 5500000, 2.5, 2.5, 480, 360}, 32633);
    for (const double size : {10.0, 5.0, 1.0}) {
        Raster values{static_cast<int32_t>(1200 / size), static_cast<int32_t>(900 / size), {}};
        // The finest raster has 1200 * 900 = 1080000 values, too many for 16 bits, hence PT_S32
        // below.
        for (int32_t i = 0; i < values.width * values.height; ++i) values.cells.push_back(i);
        const GridGeometry grid{500000, 5500000, size, size, values.width, values.height};
        auto found = runOperation(
            classes::ZhaoDistanceOperation,
            {{"Source", object(wells.raster, PT_S16, wells.grid, wells.reference)},
             {"Value", object(values, PT_S32, grid, wells.reference)},
             {"Cost", object(Raster{120, 90, std::vector<double>(10800, 1)}, PT_F32, ground, wells.reference)}},
            {"Distance", "Allocation"});
        int32_t marked = 0;
        const Raster places = wells.marked();
        for (int32_t y = 0; y < wells.grid.rows; ++y)
            for (int32_t x = 0; x < wells.grid.columns; ++x) {
                // Four of these columns and rows make one result cell. Wells that lost their cell
                // to one closer to its middle are skipped, since the allocation there belongs to
                // the other.
                if (!wells.raster.hasData(x, y) || places.at(x / 4, y / 4) != wells.raster.at(x, y)) continue;
                // The value comes from the well's own spot, not from the middle of the result
                // cell. The centre of well column 5 is 13.75 m from the left, which is value
                // column 1, 2 or 13 for sizes of 10, 5 and 1 m.
                const Coord spot = grid.cellsAt(wells.grid.centreOf(x, y));
                EXPECT_EQ(found["Distance"].at(x / 4, y / 4), 0);
                EXPECT_EQ(found["Allocation"].at(x / 4, y / 4),
                          values.at(static_cast<int32_t>(spot.x), static_cast<int32_t>(spot.y)))
                    << size;
                ++marked;
            }
        // Guards against a loop that skips nearly everything and so proves nothing. The margin
        // below 250 is for wells that share a cell.
        EXPECT_GT(marked, 200);
    }
}

TEST(PlacesInCells, HaveTheValueOfEachCellThatTheyCover) {
    // Sources of 30 m, and values in cells of 10 m, some of which are missing.
    const Wells wells({500000, 5500000, 30, 30, 40, 30}, 32633);
    Raster values{120, 90, {}};
    // Every seventh value is missing. As 120 isn't a multiple of 7, the gaps shift from row to row
    // and fall on different parts of the sources.
    for (int32_t i = 0; i < 120 * 90; ++i) values.cells.push_back(i % 7 == 0 ? none : i + 1);
    const Variant numbers = object(values, PT_S16, ground, wells.reference),
                  cost = object(Raster{120, 90, std::vector<double>(10800, 1)}, PT_F32, ground, wells.reference);
    for (const Guid& operation : {classes::DistanceOperation, classes::ZhaoDistanceOperation}) {
        Arguments arguments{{"Source", object(wells.raster, PT_S16, wells.grid, wells.reference)}, {"Value", numbers}};
        if (operation == classes::ZhaoDistanceOperation) arguments["Cost"] = cost;
        auto found = runOperation(operation, arguments, {"Distance", "Allocation"});
        int32_t wrong = 0;
        for (int32_t y = 0; y < 90; ++y)
            for (int32_t x = 0; x < 120; ++x) {
                const bool isSource = wells.raster.hasData(x / 3, y / 3);
                // A source covers 3 by 3 result cells, and each keeps the value of its own spot:
                // source (1, 0) gives 4, 5 and 6 in row 0. Where the value is missing, the cell is
                // still a source, with allocation 0.
                wrong += (found["Distance"].at(x, y) == 0) != isSource ||
                         (isSource && found["Allocation"].at(x, y) != (values.hasData(x, y) ? values.at(x, y) : 0));
            }
        EXPECT_EQ(wrong, 0);
    }
}

// A mask marks areas, not places: a fine mask excludes the cells that it covers, not all that it touches.
TEST(PlacesInCells, MasksAreNone) {
    const Wells ponds({500000, 5500000, 2, 2, 600, 450}, 32633);
    const Variant even = object(Raster{120, 90, std::vector<double>(10800, 1)}, PT_S16, ground, ponds.reference);
    // Each result cell covers 5 by 5 mask cells, of which (5x + 2, 5y + 2) is the middle one, and
    // that alone decides. Data in mask cell (5, 0) touches result cell (1, 0), but doesn't exclude
    // it.
    const Raster found = runOperation(
        classes::FillOperation,
        {{"Surface", even}, {"Mask", object(ponds.raster, PT_S16, ponds.grid, ponds.reference)}}, {"Fill"})["Fill"];
    for (int32_t y = 0; y < 90; ++y)
        for (int32_t x = 0; x < 120; ++x)
            EXPECT_EQ(found.hasData(x, y), !ponds.raster.hasData(5 * x + 2, 5 * y + 2)) << x << ' ' << y;
}

TEST_F(Places, BesideTheRasterAreTold) {
    const Wells beside({900000, 5500000, 10, 10, 50, 50}, 32633), inside(ground, 32633);
    const Variant cost = object(Raster{120, 90, std::vector<double>(10800, 1)}, PT_F32, ground, inside.reference);
    // The empty name matches neither argument, so both lie inside and nothing may be told.
    for (const std::string lost : {"", "Source", "Surface"}) {
        const Ref<IPropertySet> arguments = newPropertySet();
        for (const char* name : {"Source", "Surface"}) {
            const Wells& wells = name == lost ? beside : inside;
            setProperty(arguments.get(), name, object(wells.raster, PT_S16, wells.grid, wells.reference));
        }
        setProperty(arguments.get(), "Cost", cost);
        setProperty(arguments.get(), "Distance", path("without" + lost + ".tif"));
        const auto operation = create<IBellmanOperation>(classes::ZhaoDistanceOperation);
        check(operation->Bind(arguments.get()));
        // Must succeed even if an input lies elsewhere: that is a notice, not an error.
        check(create<IBellman>(classes::Bellman)->Execute(operation.get(), nullptr, nullptr));
        std::string told;
        // All notices are joined, so one too many fails the comparison just like a missing one.
        for (const auto& notice : operation.query<IOperationWork>()->work().notices()) told += notice.text;
        EXPECT_EQ(told, lost.empty() ? "" : "No cell of \"" + lost + "\" with data lies where the results are.");
    }
}

}  // namespace
}  // namespace vexa
