/*
 * Runs the distance operations and some related ones on small rasters whose results can be worked
 * out by hand, and compares the cells. Most tests pass rasters in memory to runOperation(); those
 * that depend on binding, repeated runs, notices or the order of results use the interfaces of the
 * hosts, where Bind() comes before Execute() and the results are read last. The tests of
 * SourceTable share a raster file with an attribute table, which is made anew for each test. Where
 * two sources are equally near, the expected values also fix which one wins.
 */
#include "operation/distance/wrap_seam.h"
#include "operation/test_operation.h"
#include "platform/geometry/geodesy.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/descriptions.h"
#include "platform/raster_store/raster_writer.h"

#include <vexa/dataset.h>
#include <vexa/table.h>

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <numeric>

namespace vexa {
namespace {

// A row of 1 m cells with the sources 1, 2 and 3, and an attribute table with further fields.
class SourceTable : public testing::Test {
protected:
    SourceTable() {
        const OwnedPlane cells(30, 1, PT_U8);
        // All cells begin without data, so just the three that are set below are sources.
        cells.plane().mask.clearAll();
        for (const auto& [column, value] : {std::pair{2, 1}, {10, 2}, {20, 3}}) {
            static_cast<uint8_t*>(cells.plane().pixels)[column] = static_cast<uint8_t>(value);
            cells.plane().mask.set(static_cast<size_t>(column));
        }
        NewRaster shape{.columns = 30, .rows = 1, .type = PT_U8};
        // The upper left corner is at (0, 1), and the negative last number lets rows run
        // southwards.
        shape.transform = {0, 1, 0, 1, 0, -1};
        RasterWriter writer(path, *formatOfPath(path), shape);
        writer.write(0, 0, {&cells.plane(), 1});
        // The table is set on what finish() returns, after the cells are written. Zone 300 doesn't
        // fit into the raster's 8 bits, so results with zones need a wider type. "Reach" serves as
        // the capacity of each source in a test below.
        writer.finish()->setTable(1, {{"Value", std::vector<int64_t>{1, 2, 3}},
                                      {"Zone", std::vector<int64_t>{10, 20, 300}},
                                      {"Kind", std::vector<std::string>{"well", "spring", "well"}},
                                      {"Reach", std::vector<double>{4, 3, 1000}}});
    }
    // Must be declared before path, whose initializer makes a folder with it.
    ScratchFileHelper scratch;
    const std::string path = scratch.makeFolder("sources_") + "/sources.tif";
};

TEST_F(SourceTable, Filters_choose_sources) {
    const Raster found =
        runOperation(classes::DistanceOperation, {{"Source", path}, {"Source.QueryFilter", "Kind = 'well'"}},
                     {"Allocation"})["Allocation"];
    // The filter drops the spring in column 10, which leaves columns 2 and 20. Column 11 is 9
    // cells from both and goes to the first.
    for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(found.at(x, 0), x <= 11 ? 1 : 3) << x;
}

TEST_F(SourceTable, Sources_are_known_by_any_field) {
    const auto field = create<IFieldEdit>(classes::Field);
    check(field->put_Name(Bstr("Zone")));
    // The field may be given by name, in any case, or as a field object.
    for (const Variant& zone : {Variant("zone"), Variant(Ref<IUnknown>(field.get()))}) {
        const Raster nearest = runOperation(classes::DistanceOperation, {{"Source", path}, {"ValueField", zone}},
                                            {"Allocation"})["Allocation"];
        // The borders lie halfway between sources: column 6 is 4 cells from columns 2 and 10, and
        // column 15 is 5 cells from columns 10 and 20. Both ties go to the source on the left.
        for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(nearest.at(x, 0), x <= 6 ? 10 : x <= 15 ? 20 : 300) << x;
    }

    // "Kind" holds text, which can't number the sources.
    EXPECT_THROW(runOperation(classes::DistanceOperation, {{"Source", path}, {"ValueField", "Kind"}}, {"Allocation"}),
                 Failure);

    // A raster without an attribute table is treated as if its values were the table.
    const Variant plain = object(read(path), PT_U8);
    const Raster chosen = runOperation(
        classes::DistanceOperation, {{"Source", plain}, {"Source.QueryFilter", "Value = 3"}}, {"Distance"})["Distance"];
    for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(chosen.at(x, 0), std::abs(x - 20)) << x;
    // A raster may have more different values than a table.
    Raster measured{400, 300, std::vector<double>(400 * 300)};
    // Each cell holds its own index, from 0 to 119999. The filter below leaves just the last cell,
    // in column 399 of row 299, so the first cell of that row is 399 cells away.
    std::iota(measured.cells.begin(), measured.cells.end(), 0.0);
    for (const rstPixelType type : {PT_S32, PT_F64}) {
        const Raster distances = runOperation(
            classes::DistanceOperation, {{"Source", object(measured, type)}, {"Source.QueryFilter", "Value > 119998"}},
            {"Distance"})["Distance"];
        EXPECT_EQ(distances.at(0, 299), 399);
    }
    // The first cell of row 299 holds 299 * 400 = 119600. With a division of real numbers, 119.6
    // wouldn't equal 119 and only the cell with 119000 would be a source, two rows higher.
    const Raster whole = runOperation(
        classes::DistanceOperation,
        {{"Source", object(measured, PT_S32)}, {"Source.QueryFilter", "Value / 1000 = 119"}}, {"Distance"})["Distance"];
    EXPECT_EQ(whole.at(0, 299), 0);  // as in a table, 119600 / 1000 is 119

    // Source characteristics are looked up by the same field.
    const Variant cost = object(Raster{30, 1, std::vector<double>(30, 1)}, PT_F32);
    const Raster cheapest = runOperation(
        classes::ZhaoDistanceOperation,
        {{"Source", path}, {"Cost", cost}, {"ValueField", "Zone"}, {"SourceCharacteristics", "Capacity=Reach"}},
        {"Allocation"})["Allocation"];
    // The capacities are 4, 3 and 1000 cells at cost 1. Column 13 is 3 cells from column 10 and
    // still within its reach. Column 14 is 4 cells from it, so it goes to column 20, although that
    // is 6 cells away.
    for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(cheapest.at(x, 0), x <= 6 ? 10 : x <= 13 ? 20 : 300) << x;
    // The table has no field "Elsewhere", and here that doesn't stop the operation. The multiplier
    // still applies: column 25 is 5 cells from its source and costs 10.
    const Raster usual = runOperation(
        classes::ZhaoDistanceOperation,
        {{"Source", path}, {"Cost", cost}, {"SourceCharacteristics", "Capacity=Elsewhere, CostMultiplier=2"}},
        {"Distance"})["Distance"];
    for (int32_t x = 20; x < 30; ++x) EXPECT_EQ(usual.at(x, 0), 2 * (x - 20)) << x;
}

// Scale, offset and attribute table belong to the values of the sources, so a result that consists
// of these values must carry them as well.
TEST_F(SourceTable, Goes_along_with_the_values_of_sources) {
    // The first entry is left blank, as the scale is read back at index 1 below.
    writeDescriptions({{}, {.scale = 0.1, .offset = 5}}, path);
    const Variant even = object(Raster{30, 1, std::vector<double>(30, 1)}, PT_U8);
    const std::string folder = scratch.makeFolder("values_");
    // The names that each operation uses for its sources, its second raster if it needs one, and
    // its result.
    const struct {
        Guid operation;
        const char *sources, *other, *result;
    } cases[] = {{classes::DistanceOperation, "Source", nullptr, "Allocation"},
                 {classes::ZhaoDistanceOperation, "Source", "Cost", "Allocation"},
                 {classes::WatershedOperation, "Sink", "Direction", "Watershed"}};
    for (const auto& one : cases) {
        // The name of the second raster keeps the files of the three operations apart.
        const std::string made = folder + "/" + (one.other ? one.other : "even") + ".tif";
        Arguments arguments{{one.sources, path}, {one.result, made}};
        if (one.other) arguments[one.other] = even;
        // No results are asked for in memory, as the result goes to the file named in the
        // arguments.
        runOperation(one.operation, arguments, {});
        const auto result = RasterSource::open(made);
        EXPECT_EQ(descriptionsOf(*result).at(1).scale, 0.1) << made;
        EXPECT_TRUE(std::ranges::any_of(result->table(1), [](const auto& column) { return column.name == "Kind"; }));
    }
}

TEST_F(SourceTable, Is_asked_by_all_operations) {
    // Serves as direction, where 1 means east, so all cells drain to the right. It is also a flat
    // surface for the flow distance.
    const Variant east = object(Raster{30, 1, std::vector<double>(30, 1)}, PT_U8);
    const std::string basins = scratch.makeFolder("basins_") + "/basins.tif";
    runOperation(classes::WatershedOperation,
                 {{"Direction", east}, {"Sink", path}, {"ValueField", "Zone"}, {"Watershed", basins}}, {});
    const Raster basin = read(basins);
    // Each cell belongs to the first sink on its way east, and a sink to itself. Cells to the
    // right of column 20 leave the raster without meeting one.
    for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(basin.at(x, 0), x <= 2 ? 10 : x <= 10 ? 20 : x <= 20 ? 300 : none) << x;
    const auto histogram = RasterSource::open(basins)->histogram(1);
    // The zones run from 10 to 300, which makes 291 bins of width 1, the first of which begins at
    // 9.5. Bins 0, 10 and 290 hold the zones 10, 20 and 300 with 3, 8 and 10 cells: columns 0 to
    // 2, 3 to 10 and 11 to 20.
    ASSERT_TRUE(histogram && histogram->counts.size() == 291);
    EXPECT_EQ(histogram->minimum, 9.5);
    EXPECT_EQ((std::array{histogram->counts[0], histogram->counts[10], histogram->counts[290]}),
              (std::array<uint64_t, 3>{3, 8, 10}));

    const std::string wells = "Kind = 'well'";
    const Raster distance = runOperation(
        classes::FlowDistanceOperation,
        {{"Direction", east}, {"Surface", east}, {"Sink", path}, {"QueryFilter", wells}, {"Type", "HORIZONTAL"}},
        {"Distance"})["Distance"];
    // Without the spring, water passes column 10 and runs on to column 20. Column 3 is therefore
    // 17 cells from its sink, not 7.
    for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(distance.at(x, 0), x <= 2 ? 2 - x : x <= 20 ? 20 - x : none) << x;

    const Raster nibbled = runOperation(
        classes::NibbleOperation,
        {{"Raster", path}, {"Mask", path}, {"Raster.QueryFilter", wells}, {"NibbleNoData", true}, {"UseNoData", false}},
        {"Nibble"})["Nibble"];
    // Column 10 has data in the mask, but the filter removes its value, and it is expected to stay
    // empty. The empty cells around it take the value of the nearest well, with the tie in column
    // 11 going to the first.
    for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(nibbled.at(x, 0), x == 10 ? none : x <= 11 ? 1 : 3) << x;
}

// Cells are 10 wide and 30 high, so an operation that takes them for squares, or swaps the two
// lengths, fails here.
TEST(AccumulatedDistance, CellsAreAsWideAndHighAsTheyAre) {
    Raster start{61, 21, std::vector<double>(61 * 21, none)};
    start.at(30, 10) = 1;
    const Variant cost = object(Raster{61, 21, std::vector<double>(61 * 21, 2)}, PT_F32, 10, 30);
    auto results =
        runOperation(classes::ZhaoDistanceOperation, {{"Source", object(start, PT_U8, 10, 30)}, {"Cost", cost}},
                     {"Distance", "GlobalDirection"});
    // The cost is 2 everywhere, so the way costs twice its length. A corner is 30 columns and 10
    // rows from the source, 300 in both directions, and costs about 849. The tolerance leaves room
    // for the approximation of the straight line.
    for (int32_t y = 0; y < 21; ++y)
        for (int32_t x = 0; x < 61; ++x)
            ASSERT_NEAR(results["Distance"].at(x, y), 2 * std::hypot(10 * (x - 30), 30 * (y - 10)), 32);
    // The source is 3 columns east and 1 row south of this cell, which is 30 both ways and thus
    // exactly south-east. With square cells the direction would be about 108.
    EXPECT_EQ(results["GlobalDirection"].at(27, 9), 135);
}

// A degree isn't a metre: all ground would be a cliff that nobody can climb.
TEST(AccumulatedDistance, HillsInDegreesAreWalkedAsInMetres) {
    Raster start{40, 40, std::vector<double>(1600, none)}, ground{40, 40, {}};
    start.at(20, 20) = 1;
    // Smooth hills of up to 200 m. The column is i % 40, and the row i / 40 is a division of whole
    // numbers.
    for (int32_t i = 0; i < 1600; ++i) ground.cells.push_back(200 * std::sin(i % 40 / 7.0) * std::cos(i / 40 / 9.0));
    // Runs the same hills with a given cell size and coordinate system, where only the unit of the
    // cells differs.
    const auto run = [&](double cell, int code, Arguments arguments) {
        const auto raster = [&](const Raster& cells) {
            // The top edge lies 20 cells above 0 and there are 40 rows, so the grid is centred on
            // the equator. Only there is a degree of longitude about as long as one of latitude,
            // which makes the two grids comparable.
            return object(cells, PT_F64, {10, 20 * cell, cell, cell, 40, 40}, SpatialReference::fromCode(code));
        };
        for (const char* name : {"Surface", "Vertical"}) arguments[name] = raster(ground);
        // Ways steeper than 45 degrees are barred. If a cell of 1/3600 degree were taken for
        // 1/3600 m, nearly all slopes would be close to 90 degrees.
        arguments["VerticalFactor"] = "Kind=11, Low=-45, Hi=45";
        arguments["Source"] = raster(start), arguments["Cost"] = raster({40, 40, std::vector<double>(1600, 1)});
        return runOperation(classes::ZhaoDistanceOperation, arguments, {"Distance"})["Distance"];
    };
    // An arc second and its length on the equator, about 30.9 m.
    constexpr double second = 1 / 3600.0, metres = second * M_PI / 180 * 6378137;
    const Raster hours = run(metres, 32631, {}), inDegrees = run(second, 4326, {}),
                 onGround = run(second, 4326, {{"DistanceMethod", "GEODESIC"}});
    // The tolerances are relative: one part in ten thousand for the map in degrees, and 2 percent
    // on the ellipsoid, whose degrees differ slightly from those of a sphere. At the source they
    // are 0, so the distance there must match exactly.
    for (size_t i = 0; i < 1600; ++i) {
        ASSERT_NEAR(inDegrees.cells[i], hours.cells[i], 1e-4 * hours.cells[i]);
        ASSERT_NEAR(onGround.cells[i], hours.cells[i], 0.02 * hours.cells[i]);
    }
}

TEST(AccumulatedDistance, NarrowBlocksAndSourcesWithoutAValueLoseNothing) {
    // values is a copy of the empty raster, made before any source is set.
    Raster sources{23, 17, std::vector<double>(23 * 17, none)}, values = sources;
    sources.at(3, 3) = sources.at(11, 9) = sources.at(20, 15) = 1;
    // the source in between has no value, so its id is 0
    values.at(3, 3) = 30;
    values.at(20, 15) = 200;
    const Arguments arguments{{"Source", object(sources, PT_U8)},
                              {"Value", object(values, PT_U8)},
                              {"Cost", object(Raster{23, 17, std::vector<double>(23 * 17, 1)}, PT_F32)}};
    auto whole = runOperation(classes::ZhaoDistanceOperation, arguments, {"Distance", "Allocation"});
    // A source without a value still counts as a source: its distance is 0, and its number 0 is
    // data, not a gap.
    EXPECT_EQ(whole["Distance"].at(11, 9), 0);
    EXPECT_EQ(whole["Allocation"].at(11, 9), 0);
    EXPECT_EQ(whole["Allocation"].at(4, 4), 30);
    // The distances must equal those of the whole raster exactly, however it is cut, even into
    // blocks of a single cell.
    for (const Cut& cut : {Cut{1}, Cut{5, 4}, Cut{5, 2, 0}})  // the last one keeps its cells in files
        EXPECT_EQ(runOperation(classes::ZhaoDistanceOperation, arguments, {"Distance"}, cut)["Distance"],
                  whole["Distance"])
            << cut.block;
}

TEST(AccumulatedDistance, NumbersOfSourcesMayBeLong) {
    // Too large for 32 bits, but well below 2^53, so a double holds it exactly and the results can
    // be compared with ==.
    const double parcel = 36061000100101;
    Raster sources{9, 1, {parcel, none, none, none, none, none, none, none, 7}};
    // The value 16 serves twice: as an even cost, and as the direction west for the watershed.
    const Variant even = object(Raster{9, 1, std::vector<double>(9, 16)}, PT_U8), places = object(sources, PT_F64);
    const Raster nearest = runOperation(classes::ZhaoDistanceOperation, {{"Source", places}, {"Cost", even}},
                                        {"Allocation"})["Allocation"],
                 basins = runOperation(classes::WatershedOperation, {{"Sink", places}, {"Direction", even}},
                                       {"Watershed"})["Watershed"];
    // Column 4 is 4 cells from both sources, and the tie goes to the first. In the watershed all
    // cells drain west, so columns 1 to 7 end in column 0, while column 8 is a sink itself.
    for (int32_t x = 0; x < 9; ++x) {
        EXPECT_EQ(nearest.at(x, 0), x < 5 ? parcel : 7) << x;
        EXPECT_EQ(basins.at(x, 0), x < 8 ? parcel : 7) << x;
    }
}

// A boolean works as the argument's name says; a number has the opposite meaning.
TEST(AccumulatedDistance, MotionIsFromTheSourceOrToIt) {
    Raster source{3, 1, {none, 1, none}};
    // The horizontal direction is 90, east, in all cells, and with Cut=45 no motion may deviate
    // from it by more than 45 degrees.
    const Variant even = object(Raster{3, 1, {1, 1, 1}}, PT_U8), east = object(Raster{3, 1, {90, 90, 90}}, PT_S16);
    for (const auto& [motion, from] :
         {std::pair(Variant(true), true), {Variant(false), false}, {Variant(0), true}, {Variant(1), false}}) {
        // A property set keeps the type of the value, so a boolean and a number can be told apart.
        // In written text they couldn't.
        const Ref<IPropertySet> characteristics = newPropertySet();
        setProperty(characteristics.get(), "MotionFromSource", motion);
        const Raster distance = runOperation(classes::ZhaoDistanceOperation,
                                             {{"Source", object(source, PT_U8)},
                                              {"Cost", even},
                                              {"Horizontal", east},
                                              {"HorizontalFactor", "Kind=1, Zero=1, Cut=45"},
                                              {"SourceCharacteristics", Variant(characteristics)}},
                                             {"Distance"})["Distance"];
        // From the source, only the cell to its east can be reached. Towards the source, only the
        // cell to its west can move east and arrive. So exactly one side has data, and it shows
        // which way the motion goes.
        EXPECT_EQ(distance.hasData(2, 0), from);
        EXPECT_EQ(distance.hasData(0, 0), !from);
    }
}

TEST(AccumulatedDistance, AnEmptyColumnWhereTheWorldClosesIsNoWall) {
    // 180 columns of 2 degrees go once around the world, so columns 0 and 179 are neighbours.
    const GridGeometry grid{0, 90, 2, 2, 180, 90};
    const auto reference = SpatialReference::fromCode(4326);
    Raster start{180, 90, std::vector<double>(16200, none)}, even{180, 90, std::vector<double>(16200, 3)};
    // Close to the edge, so the shortest ways to much of the east cross it.
    start.at(2, 40) = 1;
    const auto distance = [&](const Raster& cost) {
        return runOperation(classes::ZhaoDistanceOperation,
                            {{"Source", object(start, PT_U8, grid, reference)},
                             {"Cost", object(cost, PT_F32, grid, reference)},
                             {"DistanceMethod", "GEODESIC"}},
                            {"Distance"})["Distance"];
    };
    const Raster whole = distance(even);
    // Each of the two columns at the seam is emptied in turn. If the gap were a barrier, ways from
    // column 2 to the east would have to go around the world. The comparison includes the emptied
    // column, so it must get its distances too.
    for (const int32_t column : {0, 179}) {
        Raster torn = even;
        for (int32_t y = 0; y < 90; ++y) torn.at(column, y) = none;
        EXPECT_EQ(distance(torn), whole) << column;
    }
}

TEST(FlowDistance, IsAsLongAsTheWay) {
    Raster sink{6, 1, {none, none, none, none, none, 1}}, down = sink;
    for (double& way : down.cells) way = 1;
    for (const bool turned : {false, true}) {  // to the south
        if (turned) {
            // A single row and a single column store their cells in the same order, so swapping
            // width and height is enough to turn them.
            std::swap(sink.width, sink.height);
            std::swap(down.width, down.height);
        }
        Raster ways = down;
        // Directions are 1 for east and 4 for south.
        for (double& way : ways.cells) way = turned ? 4 : 1;
        const Raster found = runOperation(classes::FlowDistanceOperation,
                                          {{"Sink", object(sink, PT_U8, 10, 30)},
                                           {"Surface", object(down, PT_F32, 10, 30)},
                                           {"Direction", object(ways, PT_U8, 10, 30)},
                                           {"Type", "HORIZONTAL"}},
                                          {"Distance"})["Distance"];
        // Five steps lead from the first cell to the sink in the last: 5 * 10 eastwards, or 5 * 30
        // southwards.
        EXPECT_EQ(found.cells[0], turned ? 150 : 50);
    }
}

// Hosts find the results by their index, so the index must not change if some results aren't requested.
TEST(AccumulatedDistance, ResultsKeepTheirPlacesAndTellWhatIsMissing) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("places_");
    Raster source{9, 9, std::vector<double>(81, none)}, cost{9, 9, std::vector<double>(81, 1)};
    source.at(4, 4) = 1;
    // The whole row is empty, so row 8 can't be reached from the source in row 4.
    for (int32_t x = 0; x < 9; ++x) cost.at(x, 7) = none;  // a barrier
    const Ref<IPropertySet> arguments = newPropertySet();
    setProperty(arguments.get(), "Source", object(source, PT_U8));
    setProperty(arguments.get(), "Cost", object(cost, PT_F32));
    // These settings concern how the operation runs and how files are written. Binding must accept
    // them along with the rasters.
    setProperty(arguments.get(), "SingleBlock", true);
    setProperty(arguments.get(), "Threads", 2);
    setProperty(arguments.get(), "BuildPyramid", true);
    setProperty(arguments.get(), "PyramidLevels", 2);
    setProperty(arguments.get(), "PyramidSkipFirst", true);
    setProperty(arguments.get(), "WorkData", folder + "/work.crf");
    setProperty(arguments.get(), "Messages", Variant(newPropertySet()));
    setProperty(arguments.get(), "MessageManager", Variant(newPropertySet()));
    // The order here differs from that of the results, so the places can't come from the order of
    // the arguments.
    for (const char* name : {"SourceLocation", "Backlink", "Distance"})
        setProperty(arguments.get(), name, folder + "/" + name + ".tif");
    const auto operation = create<IBellmanOperation>(classes::ZhaoDistanceOperation);
    check(operation->Bind(arguments.get()));
    check(create<IBellman>(classes::Bellman)->Execute(operation.get(), nullptr, nullptr));
    Ref<IArray> results;
    check(operation->get_Datasets(results.out()));
    int32_t count = 0;
    check(results->get_Count(&count));
    std::string names;
    // A result that wasn't made leaves a null element in its place, which adds just a semicolon to
    // the names. "SourceLocation" is thus the fifth of six, whether or not those before it exist.
    for (int32_t i = 0; i < count; ++i) {
        Ref<IUnknown> result;
        check(results->get_Element(i, result.out()));
        Bstr name;
        if (result) check(result.query<IDataset>()->get_Name(name.out()));
        names += name.str() + ";";
    }
    // There are no backlinks, as the paths don't run from cell to cell.
    EXPECT_EQ(names, "Distance.tif;;;;SourceLocation.tif;;");
    // A path was given for it, but no file may appear there.
    EXPECT_FALSE(std::filesystem::exists(folder + "/Backlink.tif"));
    EXPECT_EQ(RasterSource::open(folder + "/Distance.tif")->info()->bands[0].noData, rangeOf(PT_F32).minimum);
    // Two levels of 9 x 9 cells have 5 x 5 and 3 x 3 cells. Without the first, only the 3 x 3
    // level remains.
    EXPECT_EQ(RasterSource::open(folder + "/Distance.tif")->info()->bands[0].pyramids,
              (std::vector<std::pair<int32_t, int32_t>>{{3, 3}}));
    // This cell lies behind the barrier.
    EXPECT_EQ(read(folder + "/Distance.tif").at(4, 8), none);
    const auto places = RasterSource::open(folder + "/SourceLocation.tif")->info()->bands;
    EXPECT_EQ(places[0].name + " " + places[1].name, "row col");
}

TEST(AccumulatedDistance, SourcesInSmallCellsArentLost) {
    // Sixteen source cells to a cost cell. Each row of cost cells has one source at another position, and the last row
    // has two.
    Raster fine{32, 64, std::vector<double>(2048, none)};
    // The columns 8 to 11 all fall into cost column 2, and the rows 4 * i to 4 * i + 3 into cost
    // row i. Source 7, with i = 6, is in column 10 and row 25: third column and second row of its
    // cost cell. So each of the 16 positions within a cost cell is tried once.
    for (int32_t i = 0; i < 16; ++i) fine.at(8 + i % 4, 4 * i + i / 4) = i + 1;
    // Shares the last cost cell with source 16, which is in column 11 and row 63. The one in the
    // upper row is expected to win.
    fine.at(10, 62) = 99;
    const Variant cost = object(Raster{8, 16, std::vector<double>(128, 1)}, PT_F32, 10);
    auto found = runOperation(classes::ZhaoDistanceOperation, {{"Source", object(fine, PT_U8, 2.5)}, {"Cost", cost}},
                              {"Distance", "Allocation"});
    // A cost cell is a source if any of its small cells is one, so the distance is 0 in all rows,
    // wherever the source lies within the cell.
    for (int32_t i = 0; i < 16; ++i) {
        EXPECT_EQ(found["Distance"].at(2, i), 0) << i;
        EXPECT_EQ(found["Allocation"].at(2, i), i < 15 ? i + 1 : 99) << i;
    }
}

// Hosts rely on lenient parsing: unknown values are ignored, and some switches count by being present. Text that users
// write is checked strictly.
TEST(AccumulatedDistance, WhatPeopleWriteIsUnderstoodOrRefused) {
    ScratchFileHelper scratch;
    const Variant even = object(Raster{9, 9, std::vector<double>(81, 1)}, PT_F32);
    // "told" is a part of the message expected from strict binding. "kept" is the value that the
    // argument should have afterwards, where an empty text stands for a removed one; null means
    // that it isn't checked.
    const struct {
        const char *name, *written;
        const char* told;  // code in the error message; null: accepted
        const char* kept = nullptr;
    } cases[] = {
        {"DistanceMethod", "planar", nullptr, "PLANAR"},
        {"DistanceMethod", "foo", "PLANAR or GEODESIC"},
        {"UseNetworkDistance", "false", nullptr, ""},
        {"UseNetworkDistance", "true", nullptr, "true"},
        {"Backlink", "links.tif", "needs UseNetworkDistance=true"},
        {"SourceCharacteristics", "MotionFromSource=true", nullptr},
        {"SourceCharacteristics", "CostMultiplir=3", "CostMultiplier, StartCost"},
        {"SourceCharacteristics", "Capacity=Reach", "no \"Reach\""},
        {"VerticalFactor", "Kind=11", "needs Low, Hi"},
        {"VerticalFactor", "Knd=11", "no \"Knd\""},
        {"VerticalFactor", "kind=11; Low=-45; Hi=45", nullptr},
        {"HorizontalFactor", "Kind=1, Zero=1, Cut=45", "only with the raster \"Horizontal\""},
        {"Sorce", "a.tif", "no argument \"Sorce\""},
    };
    for (const auto& one : cases) {
        // Binds fresh arguments, strictly if written and otherwise as hosts do, and returns what
        // has become of the argument in question.
        const auto bind = [&](bool written) {
            const Ref<IPropertySet> arguments = newPropertySet();
            for (const char* name : {"Source", "Cost", "Vertical"}) setProperty(arguments.get(), name, even);
            setProperty(arguments.get(), "VerticalFactor", "Kind=1, Zero=1, Low=-9, Hi=9");
            setProperty(arguments.get(), "Distance", scratch.makeFolder("written_") + "/distance.tif");
            // Must come last, as some cases replace the "VerticalFactor" or another argument set
            // above.
            setProperty(arguments.get(), one.name, one.written);
            const auto operation = create<IBellmanOperation>(classes::ZhaoDistanceOperation);
            check(written ? operation.query<IBellmanOperationHelp>()->BindWritten(arguments.get())
                          : operation->Bind(arguments.get()));
            return property(arguments.get(), one.name);
        };
        SCOPED_TRACE(std::string(one.name) + "=" + one.written);
        std::string told;
        try {
            const Variant kept = bind(true);
            EXPECT_TRUE(!one.kept || (kept.empty() ? "" : kept.text()) == one.kept);
        } catch (const Failure& failure) {
            told = failure.text();
        }
        // An empty text is found in any other, so this holds for accepted cases as well. The next
        // line makes sure that these got no message at all.
        EXPECT_NE(told.find(one.told ? one.told : ""), std::string::npos) << told;
        EXPECT_EQ(told.empty(), !one.told) << told;
        // For hosts the argument must be accepted and left as it was written, even where the
        // strict way refuses or changes it. The misspelt name is exempt, and isn't bound a second
        // time.
        EXPECT_TRUE(one.name == std::string_view("Sorce") || bind(false).text() == one.written);
    }
}

TEST(AccumulatedDistance, ATornWorldIsTold) {
    const auto mollweide = SpatialReference::fromText("ESRI:54009");
    // Covers the whole world in cells of 400 km. The map is an ellipse, so its eastern and western
    // ends don't meet along straight columns.
    const GridGeometry grid{-18040000, 9020000, 400000, 400000, 91, 46};
    const Variant cost = object(Raster{91, 46, std::vector<double>(91 * 46, 1)}, PT_F32, grid, mollweide);
    const auto notices = [&](bool seamless) {
        ScratchFileHelper scratch;
        const Ref<IPropertySet> arguments = newPropertySet();
        // All cells are sources, which makes the distances trivial. Only the notices matter here.
        setProperty(arguments.get(), "Source", cost);
        setProperty(arguments.get(), "Cost", cost);
        setProperty(arguments.get(), "DistanceMethod", "GEODESIC");
        setProperty(arguments.get(), "WrapAroundSupport", seamless);
        setProperty(arguments.get(), "Distance", scratch.makeFolder("torn_") + "/distance.tif");
        const auto operation = create<IBellmanOperation>(classes::ZhaoDistanceOperation);
        check(operation->Bind(arguments.get()));
        check(create<IBellman>(classes::Bellman)->Execute(operation.get(), nullptr, nullptr));
        std::vector<int32_t> codes;
        for (const auto& notice : operation.query<IOperationWork>()->work().notices()) codes.push_back(notice.code);
        return codes;
    };
    // There is one notice if distances are to cross the edge but can't do so on this map, and none
    // if the caller has ruled that out.
    EXPECT_EQ(notices(true), std::vector<int32_t>{10811});
    EXPECT_EQ(notices(false), std::vector<int32_t>());
}

// The second run uses another part of the raster.
TEST(DistanceOnTheGround, IsTheSameWhenAnOperationRunsAgain) {
    const GridGeometry grid{-180, 2, 1, 1, 360, 4};
    const auto reference = SpatialReference::fromCode(4326);
    const Raster cost{360, 4, std::vector<double>(1440, 1)};
    Raster sources{360, 4, std::vector<double>(1440, none)};
    sources.at(100, 1) = 1;
    sources.at(359, 1) = 2;
    // The western 256 columns, which contain the source in column 100 but not the one in column
    // 359.
    const auto west = newEnvelope({-180, -2, 76, 2}, newReference(reference).get());
    for (const Guid& id : {classes::DistanceOperation, classes::ZhaoDistanceOperation}) {
        ScratchFileHelper scratch;
        const std::string folder = scratch.makeFolder("again_"), path = folder + "/found.tif";
        const auto arguments = newPropertySet();
        setProperty(arguments.get(), "Source", object(sources, PT_U8, grid, reference));
        if (id == classes::ZhaoDistanceOperation)
            setProperty(arguments.get(), "Cost", object(cost, PT_U8, grid, reference));
        setProperty(arguments.get(), "DistanceMethod", "GEODESIC");
        setProperty(arguments.get(), "Allocation", path);
        // One object serves all three runs, so whatever it keeps between them would show.
        const auto operation = create<IBellmanOperation>(id);
        check(operation->Bind(arguments.get()));
        // The third run repeats the first after one over the whole raster, and fails if a source
        // from outside the part is still known.
        for (const bool all : {false, true, false}) {
            check(create<IBellman>(classes::Bellman)->Execute(operation.get(), all ? nullptr : west.get(), nullptr));
            // Over the whole world, column 359 is 2 columns from column 1 across the edge, while
            // column 100 is 99 away. In the western part only the latter exists.
            EXPECT_EQ(read(path).at(1, 1), all ? 2 : 1);
            // Each run must write its result anew; a file left by the previous one could otherwise
            // be read in its place.
            for (const auto& file : std::filesystem::directory_iterator(folder)) std::filesystem::remove(file);
        }
    }
}

TEST(Distance, ThoseWhoStayOnTheMapHaveOtherNeighbours) {
    const GridGeometry grid{-180, 10, 2, 2, 180, 10};
    const auto reference = SpatialReference::fromCode(4326);
    Raster sources{180, 10, std::vector<double>(1800, none)};
    sources.at(179, 5) = 1;
    sources.at(40, 5) = 2;
    for (const bool seamless : {true, false}) {
        auto found = runOperation(classes::DistanceOperation,
                                  {{"Source", object(sources, PT_U8, grid, reference)},
                                   {"DistanceMethod", "GEODESIC"},
                                   {"WrapAroundSupport", seamless}},
                                  {"Distance", "Allocation"});
        // The length of a degree on the equator. The row is at 1 degree south, where degrees of
        // longitude are shorter by less than the tolerance.
        const double degree = 6378137 * M_PI / 180;
        // Column 1 is 2 columns, or 4 degrees, from column 179 across the edge, and 39 columns, or
        // 78 degrees, from column 40. If the edge is closed, only the second way is left.
        EXPECT_EQ(found["Allocation"].at(1, 5), seamless ? 1 : 2);
        EXPECT_NEAR(found["Distance"].at(1, 5), (seamless ? 4 : 78) * degree, 0.001 * 78 * degree);
        // A cell far from the edge has the same neighbour in both cases: column 179 is 59 columns
        // away, column 40 is 80.
        EXPECT_EQ(found["Allocation"].at(120, 5), 1);
    }
}

// Thousands of sources in all directions: the search must not examine most of them for every cell.
TEST(Distance, CoastsAreFoundOnTheGroundAsQuicklyAsWells) {
    const GridGeometry grid{-180, 90, 0.5, 0.5, 720, 360};
    const auto reference = SpatialReference::fromCode(4326);
    Raster land{720, 360, std::vector<double>(size_t{720} * 360, none)};
    // The centres of all source cells, for the comparison with a plain search through all of them.
    std::vector<Coord> places;
    for (int32_t y = 0; y < 360; ++y)
        for (int32_t x = 0; x < 720; ++x)
            if (std::sin(x * 0.05) * std::cos(y * 0.07) + 0.2 * std::sin(x * 0.7 + y) > 0.6) {
                land.at(x, y) = 1;
                places.push_back(grid.centreOf(x, y));
            }
    const Raster found = runOperation(
        classes::DistanceOperation, {{"Source", object(land, PT_U8, grid, reference)}, {"DistanceMethod", "GEODESIC"}},
        {"Distance"})["Distance"];
    for (int32_t i = 0; i < 20; ++i) {
        // The factors scatter the 20 samples over the map: the fourth, with i = 3, is in column 93
        // and row 291. Comparing every cell with every source would take far too long.
        const int32_t x = i * 271 % 720, y = i * 97 % 360;
        double least = std::numeric_limits<double>::infinity();
        for (const Coord& place : places)
            least = std::min(least, geodesicBetween(grid.centreOf(x, y), place, reference.ellipsoid()).distance);
        // A fixed centimetre is added because samples that are sources themselves have a least
        // distance of 0.
        EXPECT_NEAR(found.at(x, y), least, 1e-6 * least + 0.01) << x << ' ' << y;
    }
}

TEST(WrapSeam, LiesBetweenTheNearestColumns) {
    // Makes a plane of two neighbouring columns, where "none" becomes a cell without data.
    const auto columns = [](double first, double second) {
        OwnedPlane plane(2, 1, PT_F64);
        const PlaneView<double> cells = plane.plane().as<double>();
        cells.at(0, 0) = first;
        cells.at(1, 0) = second;
        for (size_t i = 0; i < 2; ++i) cells.mask.put(i, cells.pixels[i] != none);
        return plane;
    };
    // West holds the first two columns of the world and east the last two, so the seam runs from
    // east[1] to west[0]. The gap is the width between them in cells. In the first case the empty
    // column lies halfway between 10 and 40 and gets 25. In the second, 20 and 30 are four steps
    // apart including the gap of 2, so one step from 20 gives 22.5. In the third, two empty
    // columns divide 40 into thirds.
    const struct {
        double west[2], east[2], gap;
        bool directions;
        double first, last;
    } cases[] = {{{none, 40}, {0, 10}, 0, false, 25, 10},
                 {{30, 0}, {20, none}, 2, false, 30, 22.5},
                 {{none, 40}, {0, none}, 0, false, 80.0 / 3, 40.0 / 3},
                 {{none, 20}, {0, 350}, 0, true, 5, 350},
                 {{none, none}, {0, 350}, 0, true, none, 350}};
    // Directions are averaged along the shorter arc: halfway from 350 to 20 is 5, not 185. If one
    // side has no data at all, there is nothing to interpolate, and the first column stays empty.
    for (const auto& c : cases) {
        const OwnedPlane west = columns(c.west[0], c.west[1]), east = columns(c.east[0], c.east[1]);
        const WrapSeam seam(west.plane().as<double>(), east.plane().as<double>(), c.gap, c.directions);
        const OwnedPlane row(6, 1, PT_F64);
        const PlaneView<double> cells = row.plane().as<double>();
        // Only the outermost columns of the row lie at the seam. They start with the values the
        // planes have there, gaps included.
        cells.at(0, 0) = c.west[0];
        cells.at(5, 0) = c.east[1];
        for (size_t i = 0; i < 6; ++i) cells.mask.put(i, cells.pixels[i] != none);
        seam.fill({0, 7, 6, 1}, {0, 7, 6, 1}, cells);
        // A cell that is still empty is read as "none", so it can be compared like a number.
        EXPECT_NEAR(cells.isValid(0, 0) ? cells.at(0, 0) : none, c.first, 1e-12);
        EXPECT_NEAR(cells.at(5, 0), c.last, 1e-12);
    }
}

}  // namespace
}  // namespace vexa
