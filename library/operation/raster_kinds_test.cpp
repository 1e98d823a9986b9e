// Commands and operations accept every object that represents a raster, and get the same pixels from each.
#include <vexa/function_raster.h>
#include <vexa/mosaic.h>
#include <vexa/raster_edit.h>

#include "operation/test_operation.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/slices/variable_path.h"

#include <cmath>

namespace vexa {
namespace {

// Checks that one raster gives the same pixels in whatever form it is stored and handed over.
// RasterKinds writes it as files with different row orders, a function raster, a mosaic dataset,
// an item of that and a netCDF variable, and given() passes each as a path, dataset or band.
// Operations and commands run on these forms, and shown() and expectSame() compare their results,
// mostly with that of the north-up file. Other tests change cells between Bind and Execute, or
// give inputs with a scale, another reference, coarser cells or heights in feet, and compare with
// values known from geometry or from converted input.
constexpr int32_t columns = 1030, rows = 12;  // large enough for pyramids
constexpr double left = 500000, top = 5500000, cell = 10;

// The methods write into the test's folder and return paths. Names must differ within a test,
// since each form's file name is derived from the name given.
struct RasterKinds : TestFolder {
    // A file with these cells. It may be stored with rows and columns exchanged, or upside down.
    std::string file(const std::string& name, const Raster& raster, std::array<double, 6> transform, bool isTurned,
                     bool isFlipped) {
        // A turned file is 12 pixels wide and 1030 high, though it shows the same 1030 columns and
        // 12 rows.
        const int32_t width = isTurned ? rows : columns, height = isTurned ? columns : rows;
        const std::string path = this->path(name);
        RasterWriter writer(path, formatNamed("TIFF"),
                            {.columns = width,
                             .rows = height,
                             .type = PT_S16,
                             .transform = transform,
                             .reference = SpatialReference::fromCode(32633),
                             .noData = none});
        const OwnedPlane plane(width, height, PT_S16);
        const auto view = plane.plane().as<int16_t>();
        for (int32_t y = 0; y < height; ++y)
            for (int32_t x = 0; x < width; ++x) {
                // Takes the stored pixel from where the transform puts it. Upside down, stored row
                // 0 is row 11 of the raster; turned, stored column x is row x. If both flags were
                // set, isFlipped would have no effect.
                const double value = isTurned ? raster.at(y, x) : raster.at(x, isFlipped ? rows - 1 - y : y);
                view.at(x, y) = static_cast<int16_t>(value);
                view.mask.put(static_cast<size_t>(y) * static_cast<size_t>(width) + static_cast<size_t>(x),
                              value != none);
            }
        writer.write(0, 0, {&plane.plane(), 1});
        // Callers open the path right away, so the file must be finished before it is returned.
        writer.finish();
        return path;
    }
    // The same raster in every form that the system supports, as paths by name.
    std::map<std::string, std::string> kindsOf(const std::string& name, const Raster& raster) {
        std::map<std::string, std::string> kinds;
        // The function raster, the mosaic dataset, its item and the netCDF copy below are all made
        // from this file, so it has to be written first and stay in place.
        const std::string upright = kinds["north-up"] =
            file(name + ".tif", raster, {left, cell, 0, top, 0, -cell}, false, false);
        // The transform is in GDAL's order: x = t0 + column * t1 + row * t2 and y = t3 + column *
        // t4 + row * t5. Here it begins at the lower edge, 12 * 10 = 120 m below the top, and y
        // grows with the rows.
        kinds["south-up"] = file(name + "_south.tif", raster, {left, cell, 0, top - rows * cell, 0, cell}, false, true);
        // Here x grows with the stored rows, and y falls with the stored columns.
        kinds["turned"] = file(name + "_turned.tif", raster, {left, 0, cell, top, -cell, 0}, true, false);

        const auto function = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        const auto arguments = create<IRasterFunctionArguments>(classes::BandExtractionFunctionArguments);
        check(arguments->PutValue(Bstr("Raster"), Variant(upright)));
        // Extracts the first band, which is the only one, so the function must leave the pixels as
        // they are.
        check(arguments->PutValue(Bstr("Bands"), Variant(newLongArray(std::vector<int32_t>{0}))));
        check(function->Init(create<IUnknown>(classes::BandExtractionFunction).get(), arguments.get()));
        check(function.query<IFunctionRasterFile>()->Save(Bstr(kinds["function"] = path(name + ".qfr")), nullptr));

        const std::string catalog = kinds["mosaic dataset"] = path(name + ".qmd");
        const auto mosaic = create<IMosaicDatasetEdit>(classes::MosaicDataset);
        check(mosaic->Create(Bstr(catalog), newReference(SpatialReference::fromCode(32633)).get()));
        check(mosaic->AddItems(newStringArray(std::vector{upright}).get(), nullptr, nullptr, nullptr));
        // The dataset is new, so its single item has the number 1.
        kinds["item"] = catalog + "/Raster.OBJECTID=1";

        const DatasetHandle source(GDALDataset::Open(upright.c_str()));
        const std::string sea = path(name + ".nc");
        // `false` lets the driver copy what the format can hold, without insisting on an exact
        // copy. GDAL returns null on failure, which is tested below.
        const DatasetHandle copy(GetGDALDriverManager()->GetDriverByName("netCDF")->CreateCopy(
            sea.c_str(), source.get(), false, nullptr, nullptr, nullptr));
        if (!copy) fail(E_FAIL, "The test can't write " + sea + ".");
        // GDAL calls the variable of a single unnamed band Band1.
        kinds["variable"] = sea + "/Band1";
        return kinds;
    }
};

struct Shown {
    GridGeometry grid;
    SpatialReference reference;
    Raster cells;
};
// Reads the grid from the opened source and not from the file's own transform, so a turned file
// has to appear here as north-up as the others.
Shown shown(const std::string& path) {
    const SourceBands pixels = shownPixels(Variant(path));
    const auto shape = pixels.source->shape();
    return {shape->grid, shape->reference, read(pixels)};
}
// The cells must be equal to the last bit, while the position may differ by rounding, as some
// forms store it differently. A cell width that is wrong by 1e-5 would move the far edge by about
// 1 cm over 1030 columns.
void expectSame(const Shown& found, const Shown& expected) {
    EXPECT_TRUE(found.reference.sameAs(expected.reference));
    EXPECT_EQ(found.grid.columns, expected.grid.columns);
    EXPECT_EQ(found.grid.rows, expected.grid.rows);
    EXPECT_NEAR(found.grid.left, expected.grid.left, 1e-3);
    EXPECT_NEAR(found.grid.top, expected.grid.top, 1e-3);
    EXPECT_NEAR(found.grid.cellWidth, expected.grid.cellWidth, 1e-5);
    EXPECT_TRUE(found.cells == expected.cells);
}

// Any word other than "path" and "band" gives the dataset. The band is handed over alone, so
// whoever receives it must get along without the dataset.
Variant given(const std::string& path, std::string_view as) {
    if (as == "path") return Variant(path);
    const Ref<IUnknown> dataset = openDataset(path);
    Ref<IRasterBand> band;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    return as == "band" ? Variant(band) : Variant(dataset);
}

Raster heights() {
    Raster raster{columns, rows, {}};
    // Falls to the east by 1 in 4 columns, with a pattern of 0 to 28 on top. Where (x + 3y) % 5 is
    // 0, all eight neighbours are at least 6 higher, so the surface is full of pits and gives the
    // operations for sinks and depressions something to do. All heights are whole numbers and
    // survive storage in 16 bits.
    for (int32_t y = 0; y < rows; ++y)
        for (int32_t x = 0; x < columns; ++x) raster.cells.push_back(1000 - x / 4 + 7 * ((x + 3 * y) % 5));
    // Not in the middle row, so a raster read upside down would show this gap in row 6.
    raster.at(20, 5) = none;
    return raster;
}

TEST_F(RasterKinds, AreTakenByAllOperations) {
    std::map<std::string, std::map<std::string, std::string>> rasters;
    rasters["heights"] = kindsOf("heights", heights());
    const std::string surface = rasters["heights"]["north-up"];
    // Computed once, from the north-up heights, and then stored in every form. Thus differences
    // between results come from reading the forms, not from other directions.
    rasters["ways"] = kindsOf("ways", runOperation(classes::FlowDirectionOperation, {{"Surface", Variant(surface)}},
                                                   {"Direction"})["Direction"]);

    // `inputs` names for each argument the raster to use, which is then taken in the form under
    // test. All inputs of a run have the same form. The zone 999 for Expand occurs in the heights,
    // for example in column 5 of row 0.
    const struct {
        Guid operation;
        std::map<std::string, std::string> inputs;
        Arguments others;
        std::string output;
    } cases[] = {
        {classes::FillOperation, {{"Surface", "heights"}}, {}, "Fill"},
        {classes::FlowDirectionOperation, {{"Surface", "heights"}}, {}, "Direction"},
        {classes::FlowAccumulationOperation, {{"Direction", "ways"}, {"Raster", "heights"}}, {}, "Accumulation"},
        {classes::SinkOperation, {{"Direction", "ways"}}, {}, "Sink"},
        {classes::WatershedOperation, {{"Direction", "ways"}, {"Sink", "heights"}}, {}, "Watershed"},
        {classes::StreamLinkOperation, {{"Direction", "ways"}, {"Raster", "heights"}}, {}, "Stream"},
        {classes::FlowDistanceOperation,
         {{"Direction", "ways"}, {"Surface", "heights"}, {"Sink", "heights"}},
         {},
         "Distance"},
        {classes::LocateDepressionsOperation, {{"Surface", "heights"}}, {}, "Fill"},
        {classes::DistanceOperation, {{"Source", "heights"}}, {}, "Distance"},
        {classes::ZhaoDistanceOperation, {{"Source", "heights"}, {"Cost", "heights"}}, {}, "Distance"},
        {classes::NibbleOperation, {{"Raster", "heights"}, {"Mask", "ways"}}, {}, "Nibble"},
        {classes::BoundaryCleanOperation, {{"Raster", "heights"}}, {}, "OutputDataset"},
        {classes::ExpandOperation, {{"Raster", "heights"}}, {{"ZoneList", "999"}, {"NumCells", 2}}, "OutputDataset"},
    };
    int32_t number = 0;
    for (const auto& one : cases) {
        // Set by the first run, on the north-up path. The test therefore shows that all forms
        // agree, not that the result is right.
        std::optional<Shown> expected;
        for (const char* kind : {"north-up", "south-up", "turned", "function", "mosaic dataset", "item", "variable"})
            for (const char* as : {"path", "dataset", "band"}) {
                SCOPED_TRACE(one.output + " of operation " + std::to_string(&one - cases) + " on " + kind + " as a " +
                             as);
                // Each of the 13 * 7 * 3 = 273 runs writes its own file, so no run can read the
                // result of an earlier one.
                const std::string result = path("result" + std::to_string(++number) + ".tif");
                const Ref<IPropertySet> set = newPropertySet();
                for (const auto& [name, value] : one.others) setProperty(set.get(), name, value);
                for (const auto& [name, raster] : one.inputs) {
                    const std::string& input = rasters[raster][kind];
                    setProperty(set.get(), name, given(input, as));
                }
                // This operation also gets a path for a table, with the run's number for the same
                // reason.
                if (one.operation == classes::LocateDepressionsOperation)
                    setProperty(set.get(), "Depressions", path("table" + std::to_string(number) + ".gpkg"));
                setProperty(set.get(), one.output, result);
                const auto operation = create<IBellmanOperation>(one.operation);
                // The set must be complete by now, since Bind takes the arguments from it.
                ASSERT_EQ(operation->Bind(set.get()), S_OK);
                ASSERT_EQ(create<IBellman>(classes::Bellman)->Execute(operation.get(), nullptr, nullptr), S_OK);
                if (!expected) expected = shown(result);
                expectSame(shown(result), *expected);
            }
    }
}

TEST_F(RasterKinds, CellsPaintedAfterBindingCount) {
    const Raster flat{columns, rows, std::vector<double>(columns * rows, 5)};
    const Ref<IUnknown> dataset = openDataset(file("flat.tif", flat, {left, cell, 0, top, 0, -cell}, false, false));
    const Ref<IPropertySet> set = newPropertySet();
    setProperty(set.get(), "Surface", Variant(dataset));
    setProperty(set.get(), "Fill", path("filled.tif"));
    const auto operation = create<IBellmanOperation>(classes::FillOperation);
    // Binds before the cell is painted. Had the operation kept pixels from here, the result would
    // lack the 9.
    check(operation->Bind(set.get()));
    Ref<IRasterBand> band;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    const auto edit = band.query<IRasterTransaction2>();
    check(edit->put_MaxOperations(1));
    check(edit->BeginOperation());
    // A block of a single pixel, written at column 7 and row 3, so nothing else changes.
    const Ref<IPixelBlock> block = newPixelBlock({1, 1, 1, PT_S16});
    // Higher than the 5 around it, because Fill keeps peaks. A lower value would be filled up to 5
    // and couldn't be told from a missed edit.
    planeOf(block.get(), 0).as<int16_t>().at(0, 0) = 9;
    check(band.query<IRawPixels>()->Write(newPnt(7, 3).get(), block.get()));
    // The edit has to be complete before the operation runs.
    check(edit->EndOperation());
    check(create<IBellman>(classes::Bellman)->Execute(operation.get(), nullptr, nullptr));
    EXPECT_EQ(read(path("filled.tif")).at(7, 3), 9);
}

TEST_F(RasterKinds, CanBeMixed) {
    const auto kinds = kindsOf("heights", heights());
    Raster source{columns, rows, std::vector<double>(columns * rows, none)};
    // Far from the middle row: if the source were read in the row order of an upside-down cost, it
    // would turn up in row 2.
    source.at(3, 9) = 1;
    const std::string start = file("source.tif", source, {left, cell, 0, top, 0, -cell}, false, false);
    std::optional<Raster> expected;
    // Only the cost changes its form, the source stays north-up. Each input must be brought to the
    // result's rows and columns by itself.
    for (const char* kind : {"north-up", "south-up", "turned"}) {
        const Raster found = runOperation(classes::ZhaoDistanceOperation, {{"Source", start}, {"Cost", kinds.at(kind)}},
                                          {"Distance"})["Distance"];
        EXPECT_EQ(found.at(3, 9), 0);
        if (!expected) expected = found;
        EXPECT_TRUE(found == *expected) << kind;
    }
}

// Stored as integers with a scale and an offset: decimetres above 50 m.
TEST_F(RasterKinds, CountByWhatTheirNumbersStandFor) {
    const std::string stored = file("stored.tif", heights(), {left, cell, 0, top, 0, -cell}, false, false);
    // From here on a stored 1000 means 1000 * 0.1 + 50 = 150 m, while the pixels in the file stay
    // the same.
    writeDescriptions({{}, {.scale = 0.1, .offset = 50}}, stored);
    Raster metres = heights(), source{columns, rows, std::vector<double>(columns * rows, none)};
    // Missing cells must stay missing, as a scaled `none` would count as a height.
    for (double& height : metres.cells) height = height == none ? none : height * 0.1 + 50;
    source.at(3, 9) = 1;
    const GridGeometry grid{left, top, cell, cell, columns, rows};
    const SpatialReference utm = SpatialReference::fromCode(32633);
    const Variant start = object(source, PT_U8, grid, utm),
                  even = object(Raster{columns, rows, std::vector<double>(columns * rows, 1)}, PT_F32, grid, utm),
                  east = object(Raster{columns, rows, std::vector<double>(columns * rows, 1)}, PT_U8, grid, utm);
    // Limits are in metres too. The heights run from 124.3 to 152.8 m, so 150.5 divides them,
    // whereas all stored numbers, 743 to 1028, lie above it. Likewise a ZLIMIT of 1.5 is 15 in
    // stored numbers. Fill alone has a scale for its result, because it returns stored numbers.
    const struct {
        Guid operation;
        const char *heights, *result;
        Arguments others;
        ValueScale scale = {};  // of the result
    } cases[] = {
        {classes::ZhaoDistanceOperation, "Cost", "Distance", {{"Source", start}}},
        {classes::ZhaoDistanceOperation, "Surface", "Distance", {{"Source", start}, {"Cost", even}}},
        {classes::ZhaoDistanceOperation,
         "Vertical",
         "Distance",
         {{"Source", start}, {"Cost", even}, {"VerticalFactor", "Kind=11, Low=-80, Hi=80"}}},
        {classes::FlowDirectionOperation, "Surface", "Drop", {}},
        {classes::FlowDistanceOperation, "Surface", "Distance", {{"Sink", start}, {"Direction", even}}},
        {classes::FlowAccumulationOperation, "Raster", "Accumulation", {{"Direction", even}}},
        {classes::StreamLinkOperation, "Raster", "Stream", {{"Direction", east}, {"Value", 150.5}}},
        {classes::FillOperation, "Surface", "Fill", {{"ZLIMIT", 1.5}}, {0.1, 50}},
    };
    for (const auto& one : cases) {
        const auto results = [&](const Variant& heights) {
            Arguments arguments = one.others;
            arguments[one.heights] = heights;
            return runOperation(one.operation, arguments, {one.result})[one.result];
        };
        // The same heights as plain metres, without a scale, give the result to be matched.
        const Raster expected = results(object(metres, PT_F64, grid, utm));
        for (const char* as : {"path", "dataset", "band"}) {
            SCOPED_TRACE(std::string(one.heights) + " for " + one.result + " as a " + as);
            const Raster found = results(given(stored, as));
            int32_t wrong = 0;
            for (size_t i = 0; i < found.cells.size(); ++i) {
                // Converts the result before comparing, so 1000 from Fill counts as 150. For the
                // other operations the default scale applies.
                const double value =
                    found.cells[i] == none ? none : found.cells[i] * one.scale.factor + one.scale.offset;
                // The tolerance is relative, since distances and sums grow large. Where the value
                // is 0, the expected one must be exactly 0.
                wrong += std::abs(value - expected.cells[i]) > 1e-5 * std::abs(value);
            }
            EXPECT_EQ(wrong, 0);
        }
    }
}

// Inputs with other references, cell sizes and height units than the result.
TEST(OperationInputs, AreReadInTheCellsOfTheResult) {
    const SpatialReference utm = SpatialReference::fromCode(32633);
    const Raster cost{61, 5, std::vector<double>(61 * 5, 1)};
    Raster source{61, 5, std::vector<double>(61 * 5, none)}, slope{15, 9, {}}, feet = slope;
    for (int32_t y = 0; y < 5; ++y) source.at(0, y) = 1;
    for (int32_t i = 0; i < 15 * 9; ++i) {
        // The centre of column c lies 50c - 25 m east of `left`, so the height is half of that
        // distance: 12.5 m in column 1.
        slope.cells.push_back(0.5 * (50 * (i % 15) - 25));  // rises by 0.5 m for each metre to the east
        feet.cells.push_back(slope.cells.back() / 0.3048);
    }
    // The coarse grid reaches beyond the cells on all sides, so heights can be interpolated up to
    // their edges.
    const GridGeometry cells{left, top, 10, 10, 61, 5}, coarse{left - 50, top + 200, 50, 50, 15, 9};
    // Gives the distance at the far end of the middle row, 60 cells or 600 m from the sources in
    // column 0.
    const auto farthest = [&](const Variant& from, const Variant& surface) {
        Arguments arguments{{"Source", from}, {"Cost", object(cost, PT_F32, cells, utm)}};
        if (!surface.empty()) arguments["Surface"] = surface;
        return runOperation(classes::ZhaoDistanceOperation, arguments, {"Distance"})["Distance"].at(60, 2);
    };
    const Variant here = object(source, PT_U8, cells, utm),
                  elsewhere = object(source, PT_U8, cells, SpatialReference::fromCode(25833));
    EXPECT_NEAR(farthest(here, {}), 600, 1e-3);
    EXPECT_NEAR(farthest(elsewhere, {}), 600, 1e-3);
    // For each metre to the east the way climbs 0.5 m, which makes it sqrt(1 + 0.25) m long, or
    // about 670.8 m in all.
    EXPECT_NEAR(farthest(here, object(slope, PT_F32, coarse, utm)), 600 * std::sqrt(1.25), 0.5);
    // The second code goes with heights in feet. Read as metres, they would make a rise of 1.64 m
    // for each metre and a far longer way.
    const Variant inFeet = object(feet, PT_F32, coarse, SpatialReference::fromCode(25833, 8228));
    EXPECT_NEAR(farthest(here, inFeet), 600 * std::sqrt(1.25), 0.5);
    // The drop is in percent, and 0.5 m for each metre is 50. Unconverted feet would give about
    // 164. The cell is the middle one of the 15 by 9, away from edges.
    EXPECT_NEAR(runOperation(classes::FlowDirectionOperation, {{"Surface", inFeet}}, {"Drop"})["Drop"].at(7, 4), 50,
                0.01);

    // On an even slope, walking speed is constant, however coarse the heights are.
    Raster fine{61, 5, {}};
    // The same plane as `slope`, but with a height for each cost cell.
    for (int32_t i = 0; i < 61 * 5; ++i) fine.cells.push_back(0.5 * (10 * (i % 61) + 5));
    const auto hours = [&](const Variant& heights) {
        return runOperation(classes::ZhaoDistanceOperation,
                            {{"Source", here},
                             {"Cost", object(cost, PT_F32, cells, utm)},
                             {"Vertical", heights},
                             {"VerticalFactor", "Kind=11, Low=-89, Hi=89"}},
                            {"Distance"})["Distance"]
            .at(60, 2);
    };
    const double expected = hours(object(fine, PT_F32, cells, utm));
    // Otherwise two results of 0 would pass the comparison below.
    EXPECT_GT(expected, 0);
    // Coarse heights must be interpolated. Taken as steps, they would be level for 50 m and then
    // rise by 25 m at once, and the walking time would be quite different.
    EXPECT_NEAR(hours(object(slope, PT_F32, coarse, utm)), expected, 0.01 * expected);
}

TEST_F(RasterKinds, AreTakenByAllCommands) {
    const auto kinds = kindsOf("heights", heights());
    const Box2 area{left, top - rows * cell, left + columns * cell, top};
    const auto run = [&](const char* name, const std::string& raster, const Arguments& others) {
        const Ref<IPropertySet> set = newPropertySet();
        setProperty(set.get(), "Raster", raster);
        setProperty(set.get(), "Extent",
                    Variant(newEnvelope(area, newReference(SpatialReference::fromCode(32633)).get())));
        setProperty(set.get(), "Width", columns);
        setProperty(set.get(), "Height", rows);
        // Comes after the common properties, so a caller can replace one of them, as the test of
        // the function raster does with "Raster".
        for (const auto& [key, value] : others) setProperty(set.get(), key, value);
        Variant result;
        check(create<IRasterCommander>(classes::RasterCommander)->Execute(Bstr(name), Variant(set), result.out()));
        return result;
    };
    // Read before any command runs, so it can't contain what one of them did.
    const Shown expected = shown(kinds.at("north-up"));
    int32_t number = 0;
    for (const auto& [kind, raster] : kinds) {
        SCOPED_TRACE(kind);
        ++number;
        // Divides the raster into tiles.
        run("SplitRaster", raster,
            {{"OutputWorkspace", path("")},
             {"BaseName", "tile"},
             {"Counter", number},
             {"Format", "TIFF"},
             {"Extension", "tif"}});
        // The extent is the whole raster and Width and Height are its full size, so there is a
        // single tile, named after the counter.
        expectSame(shown(path("tile" + std::to_string(number) + ".tif")), expected);
        for (const char* name : {"GenerateRaster", "Mosaic"}) {
            // The target starts without any data, so pixels that a command fails to write show up
            // as missing.
            const std::string target = file(std::string(name) + std::to_string(number) + ".tif",
                                            {columns, rows, std::vector<double>(columns * rows, none)},
                                            {left, cell, 0, top, 0, -cell}, false, false);
            run(name, raster, {{"OutputURI", target}});
            expectSame(shown(target), expected);
        }
        // Data stored with the raster, or with the files from which it is computed.
        if (kind == "function") {
            // A function raster given by its path is refused, but as an open dataset, in the next
            // line, it is accepted.
            EXPECT_THROW(run("CalculateStatistics", raster, {}), Failure) << "nobody would keep them";
            run("CalculateStatistics", raster, {{"Raster", Variant(openDataset(raster))}});
        } else {
            run("CalculateStatistics", raster, {});
        }
        Ref<IRasterBand> band;
        VARIANT_BOOL has = VARIANT_FALSE;
        // Opens the raster anew, so the statistics must have been stored and not just be known to
        // the object that computed them.
        check(openDataset(raster).query<IRasterBandCollection>()->Item(0, band.out()));
        check(band->HasStatistics(&has));
        EXPECT_TRUE(has || kind == "item" || kind == "function");  // these can't store statistics themselves
        // Pyramids belong to the file with the pixels. For the function raster, the mosaic dataset
        // and its item this is the north-up file from which they were made.
        const std::string file = kind == "function" || kind == "mosaic dataset" || kind == "item" ? kinds.at("north-up")
                                                                                                  : rasterNamed(raster);
        run("BuildPyramids", raster, {{"Levels", 2}});
        // The source is opened again for each check, to see what is in the file now.
        EXPECT_FALSE(RasterSource::open(file)->info()->bands[0].pyramids.empty());
        run("ValidatePyramidsStatistics", raster, {});
        // Several kinds share the north-up file. Without deleting the pyramids here, the next kind
        // would find them even if its own BuildPyramids did nothing.
        run("DeletePyramids", raster, {});
        EXPECT_TRUE(RasterSource::open(file)->info()->bands[0].pyramids.empty());
    }
}

}  // namespace
}  // namespace vexa
