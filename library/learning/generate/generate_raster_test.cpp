// A raster that is generated tile by tile has the same pixels as one generated at once, whatever fails on the way.
#include <vexa/dataset_edit.h>
#include <vexa/generation.h>
#include <vexa/mosaic.h>
#include <vexa/raster_geometry.h>
#include <vexa/statistics.h>
#include <vexa/table.h>
#include <vexa/table_function.h>

#include "command/args.h"
#include "learning/generate/bundle_log.h"
#include "learning/generate/tile_run.h"
#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_core/raster_info_object.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/slices/test_variables.h"
#include "raster/value_table.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include <filesystem>
#include <set>

namespace vexa {
namespace {

// Runs commands on the caller's thread. The tiles listed in `broken` fail.
class Faulty final : public Object<Faulty, ICommandRunner> {
public:
    // Nothing runs when the results are requested: each call of Next takes one command, runs it
    // then and there and hands out its result. How far the work gets is therefore up to the
    // reader, and the order in `ran` is the order of the commands.
    class Results final : public Object<Results, IRasterCommandResults> {
    public:
        Results(Ref<Faulty> owner, IRasterCommands* commands) : owner_(std::move(owner)), commands_(commands) {}
        HRESULT Next(IUnknown** result) override {
            *result = nullptr;
            // The result is cleared beforehand, so the caller finds null in it both at the end of
            // the commands, told by S_FALSE, and after a failure.
            return guarded([&] {
                Ref<IRasterCommand> command;
                if (check(commands_->Next(command.out())) != S_OK) return S_FALSE;
                // The test comes after a command was taken from the enumeration, so that command
                // is neither run nor reported. With `most` at 7 the eighth one is lost this way,
                // and the caller has to find out by itself which tiles are missing.
                if (owner_->ran.size() == owner_->most) return static_cast<HRESULT>(0x8004805A);
                Variant argument, value;
                Bstr name;
                check(command->get_Argument(argument.out()));
                check(command->get_Name(name.out()));
                const Args args(argument);
                // Commands without a column and row count as (-1, -1), which is the first cell of
                // no tile.
                const std::pair at(args.number("Column", -1), args.number("Row", -1));
                // The status of a tile in `broken` stays at this error because the command isn't
                // executed for it. Otherwise it is replaced by what the execution returned.
                HRESULT status = STG_E_READFAULT;
                // Broken tiles are recorded too, and a tile that is tried twice appears twice.
                // Finish commands are left out, so the size of `ran` can be compared with a number
                // of tiles.
                if (name.str() != "Finish") owner_->ran.push_back(at);
                if (!owner_->broken.count(at))
                    status = create<IRasterCommander>(classes::RasterCommander)->Execute(name, argument, value.out());
                const auto made = create<IRasterCommandResult>(classes::RasterCommandResult);
                // A failed tile travels as the status inside the result, while Next itself
                // succeeds. An error from Next, as with `most`, means instead that the runner as a
                // whole has given up.
                check(made->Init(command.get(), value, status));
                return give(result, made);
            });
        }

    private:
        // Keeps the runner alive while its results are read, since Next reads and changes the
        // lists of the owner.
        const Ref<Faulty> owner_;
        const Ref<IRasterCommands> commands_;
    };
    HRESULT Execute(IRasterCommands* commands, ITrackCancel*, IRasterCommandResults** results) override {
        return give(results, make<Results>(Ref(this), commands));
    }
    // Commands run inside Next on the thread of the reader, so there is nothing to wait for here,
    // and nothing for Cancel and Stop to interrupt.
    HRESULT Wait(int32_t) override { return S_FALSE; }
    HRESULT TakeResults(IArray**) override { return E_NOTIMPL; }
    HRESULT Cancel() override { return S_OK; }
    // Starts no workers but keeps the reason, so that a test can count how often new ones were
    // asked for and why.
    HRESULT Recycle(HRESULT reason) override { return reasons.push_back(reason), S_OK; }
    HRESULT put_Option(int32_t) override { return S_OK; }
    HRESULT put_InstanceCount(int32_t) override { return S_OK; }
    HRESULT Stop() override { return S_OK; }
    HRESULT putref_Options(IUnknown*) override { return S_OK; }

    size_t most = SIZE_MAX;                        // commands before the runner gives up
    std::vector<HRESULT> reasons;                  // the reasons for which new workers were started
    std::set<std::pair<int32_t, int32_t>> broken;  // column and row of the tiles' first cells
    // First cells of the tiles in the order in which they were tried, failed ones included. The
    // list grows over several runs unless a test clears it, and `most` is compared with its size.
    std::vector<std::pair<int32_t, int32_t>> ran;
};

// Refuses to go on at the very first question, so a run that is given this object has to end with
// E_ABORT.
class Stop final : public Object<Stop, ITrackCancel> {
public:
    HRESULT Cancel() override { return S_OK; }
    HRESULT Reset() override { return S_OK; }
    HRESULT Continue(VARIANT_BOOL* goOn) override { return *goOn = VARIANT_FALSE, S_FALSE; }
};

// Makes the rasters that the tests share and holds the helper under test. GoogleTest builds a new
// fixture for each test, so options and factors set on the helper last until the end of a test but
// don't reach the next one.
class Generation : public TestFolder {
protected:
    // One cell more than 4 and 3 blocks of 256, so with a bundle factor of 1 there are 5 x 4 = 20
    // tiles. The last one starts at (1024, 768) and has a single cell, which tests that cut tiles
    // wrongly at the edge would miss.
    static constexpr int32_t columns = 1025, rows = 769;

    // Writes a raster of one 8-bit band in blocks of 256 cells and returns its path. Filled ones
    // hold the values 1 to 200, so no cell equals the usual NoData value 0; the others are 0
    // everywhere. A file of the same name must be removed or no longer needed before.
    std::string raster(const std::string& name, bool filled, double noData = 0) {
        NewRaster shape;
        shape.columns = columns;
        shape.rows = rows;
        shape.type = PT_U8;
        // Upper left corner, cell size and tilt in the order that GDAL uses: cells are 0.1 wide,
        // and rows run southwards. Column 9, for example, starts at 500000.1 + 9 * 0.1 = 500001,
        // which the areas in the tests below rely on.
        shape.transform = {500000.1, 0.1, 0, 5500000.3, 0, -0.1};
        shape.reference = SpatialReference::fromCode(32633);
        shape.noData = noData;
        shape.options = {"TILED=YES", "BLOCKXSIZE=256", "BLOCKYSIZE=256"};
        RasterWriter writer(path(name), formatNamed("TIFF"), shape);
        // The pixels are written in one piece, without tiles, so these files can serve as the
        // truth for what is generated tile by tile.
        const Ref<IPixelBlock> block = newPixelBlock({1, columns, rows, PT_U8});
        const auto view = planeOf(block.get(), 0).as<uint8_t>();
        for (int32_t y = 0; y < rows; ++y)
            for (int32_t x = 0; x < columns; ++x)
                view.at(x, y) = filled ? static_cast<uint8_t>((x * 3 + y * 7) % 200 + 1) : 0;
        writer.write(0, 0, planesOf(block.get()));
        writer.finish();
        return path(name);
    }
    // Opens the file by its path instead of using a dataset that a test already holds, and reads
    // the whole band. The mask isn't looked at: cells without data are compared by the value
    // stored for them. One byte per pixel holds just for PT_U8, and for rasters with the size of
    // the fixture.
    static std::vector<uint8_t> pixelsIn(const std::string& file) {
        const Ref<IPixelBlock> block = newPixelBlock({1, columns, rows, PT_U8});
        const Plane plane = planeOf(block.get(), 0);
        RasterSource::open(file)->read(1, {0, 0, columns, rows}, plane);
        const auto* bytes = static_cast<const uint8_t*>(plane.pixels);
        // The bytes are copied into the vector before the block that owns them goes away.
        return {bytes, bytes + plane.size()};
    }
    const Ref<IGenerateRasterHelper> helper_ = create<IGenerateRasterHelper>(classes::GenerateRasterHelper);
    // Changes the helper's own set of options in place; nothing is put back afterwards. An option
    // therefore stays in force for the later runs of a test until it is set again.
    void set(const char* name, const Variant& value) {
        Ref<IPropertySet> options;
        check(helper_->get_Options(options.out()));
        setProperty(options.get(), name, value);
    }
};

TEST_F(Generation, EachPixelArrivesWithStatisticsAndAttributeTable) {
    const std::string source = raster("source.tif", true);
    const Ref<IUnknown> input = openDataset(source);
    check(helper_->put_BundleFactor(1));
    EXPECT_EQ(helper_->put_BundleFactor(0), E_INVALIDARG);
    check(helper_->put_ComputeStatistics(VARIANT_TRUE));
    // Statistics of the first pass, with which those of the second are compared bit by bit.
    std::optional<StoredStatistics> alone;
    for (const int32_t workers : {0, 8}) {
        SCOPED_TRACE(workers);
        const std::string target = raster("target" + std::to_string(workers) + ".tif", false);
        const Ref<IUnknown> output = openDataset(target);
        check(helper_->put_InstanceCount(workers));
        // The cancelled run comes first and uses the same output, so the run after it also shows
        // that an abort leaves nothing behind that prevents or spoils a complete one.
        EXPECT_EQ(helper_->Generate(input.get(), nullptr, output.get(), make<Stop>().get()), E_ABORT);
        check(helper_->Generate(input.get(), nullptr, output.get(), nullptr));
        EXPECT_EQ(pixelsIn(target), pixelsIn(source));
        const auto statistics = RasterSource::open(target)->info()->bands.at(0).statistics;
        ASSERT_TRUE(statistics);
        if (!alone) alone = statistics;
        EXPECT_EQ(*statistics, *alone) << "the same bits, however many workers there are";
        const std::vector<uint8_t> pixels = pixelsIn(source);
        double sum = 0;
        for (const uint8_t pixel : pixels) sum += pixel;
        // The sum here is made in another order than that of the tiles, so rounding may differ a
        // little. Between runs of the helper itself no difference is allowed.
        EXPECT_NEAR(statistics->mean, sum / static_cast<double>(pixels.size()), 1e-9);

        // Measures the source by itself. Its pixels equal those of the target, so the mean and
        // deviation must be the same numbers as those found while the target was written.
        check(helper_->ComputeStatisticsHistogram(input.get(), nullptr, 1, 1, {}, nullptr));
        const auto same = RasterSource::open(source)->info()->bands.at(0).statistics;
        ASSERT_TRUE(same);
        EXPECT_EQ(same->mean, statistics->mean);
        EXPECT_EQ(same->standardDeviation, statistics->standardDeviation);
        check(helper_->BuildRasterAttributeTable(output.get(), nullptr));
        Ref<IRasterBand> band;
        Ref<ITable> table;
        check(output.query<IRasterBandCollection>()->Item(0, band.out()));
        check(band->get_AttributeTable(table.out()));
        int64_t count = 0;
        check(table->RowCount(nullptr, &count));
        // 3 and 200 have no common factor, so x * 3 takes each remainder of 200 along a row. Every
        // value from 1 to 200 occurs, which makes 200 rows.
        EXPECT_EQ(count, 200);
    }
    // Valid cells of the source that have the output's NoData value are NoData there, and don't count.
    const std::string fewer = raster("fewer.tif", false, 200);
    check(helper_->Generate(input.get(), nullptr, openDataset(fewer).get(), nullptr));
    // The source goes up to 200, which is the output's NoData value, so 199 is the greatest value
    // left. A maximum of 200 would mean that pixels were measured before they were compared with
    // NoData.
    EXPECT_EQ(RasterSource::open(fewer)->info()->bands.at(0).statistics->maximum, 199);
}

// Resamples a source to the finer grid of the target in two ways, once in a single read and once
// tile by tile, and expects the same floats. A tile that lacked the neighbours beyond its edge for
// the bilinear filter would show as a seam.
TEST_F(Generation, HowARasterIsCutNeverShows) {
    const auto make = [&](const char* name, int32_t width, int32_t height, double cell, std::optional<double> noData) {
        NewRaster shape;
        shape.columns = width;
        shape.rows = height;
        shape.type = PT_F32;
        shape.noData = noData;
        // Declares that each cell is valid, even in the target, whose NoData value is 0 and where
        // many computed pixels are 0.
        shape.hasHoles = false;
        shape.transform = {500000.1, cell, 0, 5500000.3, 0, -cell};
        shape.reference = SpatialReference::fromCode(32633);
        RasterWriter writer(path(name), formatNamed("TIFF"), shape);
        const Ref<IPixelBlock> block = newPixelBlock({1, width, height, PT_F32});
        const auto view = planeOf(block.get(), 0).as<float>();
        for (int32_t y = 0; y < height; ++y)  // zeros on the right, like a lake
            for (int32_t x = 0; x < width; ++x)
                view.at(x, y) = x < 400 ? static_cast<float>(x * 37 % 101 + y * 53 % 211) / 7 : 0;
        writer.write(0, 0, planesOf(block.get()));
        writer.finish();
        return openDataset(path(name));
    };
    // The source covers 600 * 0.7 = 420 by 350 metres and the target 660 * 0.63 = 415.8 by 346.5
    // from the same corner. The target thus lies within the source, and no cell of it is without
    // data.
    const Ref<IUnknown> source = make("source.tif", 600, 500, 0.7, {}), target = make("target.tif", 660, 550, 0.63, 0);
    const GridGeometry grid = fileBehind(target)->info()->grid();
    // The reference: the source is shown on the grid of the target with the resampling method that
    // the helper gets below. Both must agree in grid and method, or the comparison means nothing.
    const Ref<IRaster> shown = rasterBehind(Variant(source));
    setGrid(shown.get(), grid);
    check(shown->put_ResampleMethod(ResampleBilinear));
    check(helper_->put_ResamplingType(ResampleBilinear));
    check(helper_->put_BundleFactor(1));
    check(helper_->Generate(source.get(), nullptr, target.get(), nullptr));
    // Plane 0 takes the reference and plane 1 the generated file, so that both have the same
    // layout and can be compared by index.
    const Ref<IPixelBlock> both = newPixelBlock({2, grid.columns, grid.rows, PT_F32});
    const std::vector<Plane> planes = planesOf(both.get());
    const CellArea all{0, 0, static_cast<double>(grid.columns), static_cast<double>(grid.rows)};
    pixelsOf(shown.get()).read(all, {&planes[0], 1});
    fileBehind(target)->read(1, all, planes[1]);
    EXPECT_TRUE(planes[1].mask.allValid()) << "0 is a height, though the file marks holes by it";
    for (size_t i = 0; i < planes[0].size(); ++i) {
        const float wanted = planes[0].as<float>().pixels[i], found = planes[1].as<float>().pixels[i];
        // A valid 0 can't be stored as it is, since it would read as NoData. It arrives as a tiny
        // positive number instead; all other pixels must match exactly.
        if (wanted == 0) ASSERT_TRUE(found > 0 && found < 1e-5) << i;
        else ASSERT_EQ(found, wanted) << i;
    }
}

// Grids that are tilted in the same way can be filled cell by cell, without resampling. An input
// that is placed otherwise, or has no place at all, is refused.
TEST_F(Generation, OutputsThatLieTiltedAreFilledAsImages) {
    const std::string upright = raster("upright.tif", true), source = raster("source.tif", true),
                      target = raster("target.tif", false);
    // Both files get the same tilted transform after they were written, which leaves their pixels
    // alone. The file `upright` is left out on purpose.
    for (const std::string& file : {source, target})
        RasterSource::open(file)->setTransform({500000.1, 0.08, 0.03, 5500000.3, 0.03, -0.08});
    const Ref<IUnknown> output = openDataset(target);
    check(helper_->Generate(openDataset(source).get(), nullptr, output.get(), nullptr));
    EXPECT_EQ(pixelsIn(target), pixelsIn(source));
    // Has neither a transform nor a reference, so nothing tells where it lies.
    NewRaster nowhere;
    nowhere.columns = columns;
    nowhere.rows = rows;
    RasterWriter(path("nowhere.tif"), formatNamed("TIFF"), nowhere).finish();
    for (const std::string& other : {upright, path("nowhere.tif")})
        EXPECT_EQ(helper_->Generate(openDataset(other).get(), nullptr, output.get(), nullptr), E_INVALIDARG);
    // The output is upright here: an input without a place is refused for such outputs as well,
    // not just for tilted ones.
    EXPECT_EQ(helper_->Generate(openDataset(path("nowhere.tif")).get(), nullptr, openDataset(upright).get(), nullptr),
              E_INVALIDARG);
    // The refused runs must not have touched the output.
    EXPECT_EQ(pixelsIn(target), pixelsIn(source));
}

// Hosts give areas of the map, while the tiles are made of the files' own pixels.
TEST_F(Generation, RastersThatLieTiltedAreMeasuredAndFilledWhereTheyAreWanted) {
    const std::string source = raster("source.tif", true), part = raster("part.tif", false),
                      merged = raster("merged.tif", false);
    for (const std::string& file : {source, part, merged})
        RasterSource::open(file)->setTransform({500000.1, 0.08, 0.03, 5500000.3, 0.03, -0.08});
    const Ref<IUnknown> input = openDataset(source);
    const std::vector<uint8_t> all = pixelsIn(source);
    check(helper_->put_BundleFactor(1));
    // Leaves out zeros because 0 is NoData in these files. At least one pixel must be valid, or
    // this divides by zero.
    const auto meanOf = [&](const std::vector<uint8_t>& pixels) {
        double sum = 0, count = 0;
        for (const uint8_t pixel : pixels) {
            sum += pixel;
            count += pixel > 0;
        }
        return sum / count;
    };
    // Measures the source with whatever LOD and boundary the helper has at that moment, and reads
    // the mean back from the file. Each call replaces the result of the one before.
    const auto measured = [&] {
        check(helper_->ComputeStatisticsHistogram(input.get(), nullptr, 1, 1, {}, nullptr));
        return RasterSource::open(source)->info()->bands.at(0).statistics->mean;
    };
    EXPECT_NEAR(measured(), meanOf(all), 1e-9);
    check(helper_->put_LOD(0));
    // At level 0 the mean just has to come close, within 1, while the full pixels above must give
    // it to nine digits after the point.
    EXPECT_NEAR(measured(), meanOf(all), 1);
    // The level stays in the helper, so it is put back before the runs that need the full pixels.
    check(helper_->put_LOD(-1));
    check(helper_->BuildRasterAttributeTable(input.get(), nullptr));
    const AttributeTable table = columnsOf(openValueTable(fileBehind(input), 1).value());
    double cells = 0;
    for (const int64_t count : std::get<std::vector<int64_t>>(columnNamed(table, "Count")->cells))
        cells += static_cast<double>(count);
    // No pixel of the source is 0, so each of the 1025 * 769 = 788225 cells has to be counted
    // once. Tiles that overlap or leave gaps would change the sum.
    EXPECT_EQ(cells, columns * rows);

    const Coord place{500000.1 + 600 * 0.08 + 400 * 0.03, 5500000.3 + 600 * 0.03 - 400 * 0.08};  // column 600, row 400
    // One metre to each side is at most 0.11 / 0.0073, or about 15 cells, on the tilted grid. The
    // area thus stays within columns 585 to 615 and rows 385 to 415, all in the tile that spans
    // columns 512 to 767 and rows 256 to 511.
    const Box2 area{place.x - 1, place.y - 1, place.x + 1, place.y + 1};
    const auto reference = newReference(SpatialReference::fromCode(32633));
    check(helper_->Generate(input.get(), newEnvelope(area, reference.get()).get(), openDataset(part).get(), nullptr));
    const std::vector<uint8_t> some = pixelsIn(part);
    for (int32_t i = 0; i < columns * rows; ++i) {
        // Column 600 and row 400 lie in block 600 / 256 = 2 and 400 / 256 = 1. The whole block is
        // filled, not just the area asked for, and all others keep their zeros.
        const bool isIn = i % columns / 256 == 2 && i / columns / 256 == 1;
        ASSERT_EQ(some[static_cast<size_t>(i)], isIn ? all[static_cast<size_t>(i)] : 0) << i;
    }
    // The first run puts the source into an empty raster, and the second adds it once more.
    for (int32_t i = 0; i < 2; ++i)
        check(helper_->Mosaic(rasterBehind(Variant(source)).get(), 7, openDataset(merged).get(), nullptr));
    const std::vector<uint8_t> twice = pixelsIn(merged);
    // Sums stop at 255, the most a byte can hold: 100 becomes 200, but 200 becomes 255 and not
    // 400. One pixel in 97 is enough to meet all tiles.
    for (size_t i = 0; i < all.size(); i += 97) ASSERT_EQ(twice[i], std::min(255, 2 * all[i])) << i;
    set("Boundary", Variant(newGeometry(polygonOf(area), reference.get())));
    // Tiles that the boundary touches are measured whole. The mean is therefore that of the 256 x
    // 256 cells generated above, not that of the small square.
    EXPECT_NEAR(measured(), meanOf(some), 1e-9);
}

// A function that finds nothing and can't be stored.
class Finder final : public Object<Finder, ITableFunction> {
public:
    HRESULT get_OutputFields(IFields**) override { return E_NOTIMPL; }
    HRESULT get_Properties(IPropertySet**) override { return E_NOTIMPL; }
    HRESULT Classify(IRect*, IRaster*, IUnknown** rows) override { return *rows = nullptr, S_OK; }
};

// Takes inputs whose pixels aren't simply those of one file as it lies on disk: function chains, a
// dataset moved in memory, and slices. Eight instances are set, yet the output must be the same as
// for a plain file.
TEST_F(Generation, ComputedRastersAndSlicesArriveWhole) {
    const std::string source = raster("source.tif", true);
    check(helper_->put_BundleFactor(1));
    check(helper_->put_InstanceCount(8));
    const auto bands = create<IBandExtractionFunctionArguments>(classes::BandExtractionFunctionArguments);
    // Bands are counted from 0 here, and the source has just one.
    const int32_t first = 0;
    check(bands->putref_Raster(openDataset(source).get()));
    check(bands->putref_Bands(newLongArray({&first, 1}).get()));
    const Ref<ITableFunction> finder = make<Finder>();
    // Both chains give the pixels of the source unchanged, so one comparison serves for both. They
    // differ in whether the function can be stored.
    const std::pair<Ref<IUnknown>, Ref<IUnknown>> chains[]{{create<IUnknown>(classes::BandExtractionFunction), bands},
                                                           {finder, openDataset(source)}};
    for (const auto& [function, arguments] : chains) {
        const auto chain = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(chain->Init(function.get(), arguments.get()));
        // Just the chain with Finder stays, as its function can't be stored.
        EXPECT_EQ(TileSource(chain.query<IRasterDataset>()).stays, function == finder);
        const std::string target = raster("target.tif", false);
        // The chain reads the very file that would be written, which must be noticed through the
        // function and its arguments.
        EXPECT_EQ(helper_->Generate(chain.get(), nullptr, openDataset(source).get(), nullptr), E_INVALIDARG);
        check(helper_->Generate(chain.get(), nullptr, openDataset(target).get(), nullptr));
        EXPECT_EQ(pixelsIn(target), pixelsIn(source));
        // The next pass, and the test of the moved dataset below, create a file of this name
        // again.
        std::filesystem::remove(target);
    }

    // The dataset was moved by ten cells to the right, which only this object knows.
    const Ref<IUnknown> moved = openDataset(source);
    const Box2 place = fileBehind(moved)->info()->grid().extent();
    Ref<IRasterBand> band;
    check(moved.query<IRasterBandCollection>()->Item(0, band.out()));
    // One metre is ten cells of 0.1. The file itself still has its old place, so a tile that was
    // read from the file by its path would arrive unshifted.
    check(band.query<IRasterGeometryOps>()->SetExtent(
        newEnvelope({place.xMin + 1, place.yMin, place.xMax + 1, place.yMax}).get(), VARIANT_FALSE));
    const std::string target = raster("target.tif", false);
    check(helper_->Generate(moved.get(), nullptr, openDataset(target).get(), nullptr));
    const std::vector<uint8_t> before = pixelsIn(source), after = pixelsIn(target);
    // Looks at the first row. Its cell 10 must show cell 0 of the source; the ten cells before it
    // lie outside of the moved dataset and aren't compared.
    for (size_t i = 10; i < columns; ++i) ASSERT_EQ(after[i], before[i - 10]) << i;

    writeSea(path("sea.nc"));  // slices are stored as bands, so a tile contains all of them
    const Ref<IUnknown> sea = openDataset(path("sea.nc"));
    const auto from = fileBehind(sea);
    const auto info = from->info();
    // The copy takes its size, place and number of bands from the slices, so cells and bands
    // correspond one to one.
    NewRaster shape;
    shape.columns = info->columns;
    shape.rows = info->rows;
    shape.type = PT_F32;
    shape.bands = static_cast<int32_t>(info->bands.size());
    shape.transform = info->transform;
    shape.reference = info->reference;
    EXPECT_EQ(shape.bands, 6);
    RasterWriter(path("copy.tif"), formatNamed("TIFF"), shape).finish();
    const Ref<IUnknown> copy = openDataset(path("copy.tif"));
    check(helper_->Generate(sea.get(), nullptr, copy.get(), nullptr));
    // Files count their bands from 1.
    for (int32_t band = 1; band <= shape.bands; ++band) {
        const Ref<IPixelBlock> both = newPixelBlock({2, shape.columns, shape.rows, PT_F32});
        const std::vector<Plane> planes = planesOf(both.get());
        const CellArea all{0, 0, static_cast<double>(shape.columns), static_cast<double>(shape.rows)};
        from->read(band, all, planes[0]);
        fileBehind(copy)->read(band, all, planes[1]);
        for (int32_t i = 0; i < shape.columns * shape.rows; ++i)
            ASSERT_EQ(planes[0].as<float>().pixels[i], planes[1].as<float>().pixels[i]) << band << ' ' << i;
    }
}

// A foreign dataset class without a known file.
class Foreign final : public Object<Foreign, IRasterDataset> {
public:
    explicit Foreign(const Ref<IUnknown>& inner) : inner_(inner) {}
    HRESULT get_Format(BSTR*) override { return E_NOTIMPL; }
    HRESULT get_SensorType(BSTR*) override { return E_NOTIMPL; }
    HRESULT get_CompressionType(BSTR*) override { return E_NOTIMPL; }
    // The single method that works, so whoever gets this dataset must reach the pixels through its
    // raster. No name or format leads to a file.
    HRESULT CreateDefaultRaster(IRaster** raster) override { return give(raster, rasterBehind(Variant(inner_))); }
    HRESULT CanCopy(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Copy(BSTR, IWorkspace*, IDataset**) override { return E_NOTIMPL; }
    HRESULT OpenFromFile(BSTR) override { return E_NOTIMPL; }
    HRESULT PrecalculateStats(VARIANT) override { return E_NOTIMPL; }
    HRESULT get_CompleteName(BSTR*) override { return E_NOTIMPL; }
    HRESULT OpenFromFileEx(BSTR) override { return E_NOTIMPL; }

private:
    const Ref<IUnknown> inner_;  // a dataset or a raster
};

// A raster in memory that has no size until one is set.
class Canvas final : public Object<Canvas, IRaster, IRasterProps, IRasterEdit> {
public:
    HRESULT Read(IPnt*, IPixelBlock*) override { return E_NOTIMPL; }
    HRESULT CreatePixelBlock(IPnt*, IPixelBlock**) override { return E_NOTIMPL; }
    HRESULT CreateCursor(IRasterCursor**) override { return E_NOTIMPL; }
    HRESULT get_ResampleMethod(rstResamplingTypes*) override { return E_NOTIMPL; }
    HRESULT put_ResampleMethod(rstResamplingTypes) override { return E_NOTIMPL; }
    PROPERTY(int32_t, Width, width);
    PROPERTY(int32_t, Height, height);
    HRESULT get_PixelType(rstPixelType* type) override { return *type = PT_U8, S_OK; }
    HRESULT put_PixelType(rstPixelType) override { return E_NOTIMPL; }
    HRESULT get_MapModel(IUnknown**) override { return E_NOTIMPL; }
    HRESULT put_MapModel(IUnknown*) override { return E_NOTIMPL; }
    // An empty variant says that there is no NoData value.
    HRESULT get_NoDataValue(VARIANT* noData) override { return *noData = {}, S_OK; }
    HRESULT put_NoDataValue(VARIANT) override { return E_NOTIMPL; }
    HRESULT MeanCellSize(IPnt**) override { return E_NOTIMPL; }
    HRESULT get_IsInteger(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return give(reference, newReference(SpatialReference::fromCode(32633)));
    }
    HRESULT put_SpatialReference(ISpatialReference*) override { return E_NOTIMPL; }
    HRESULT get_Extent(IEnvelope** given) override { return give(given, extent); }
    HRESULT put_Extent(IEnvelope* given) override { return extent = Ref(given), S_OK; }
    HRESULT CanEdit(VARIANT_BOOL* can) override { return *can = VARIANT_TRUE, S_OK; }
    HRESULT Write(IPnt* topLeft, IPixelBlock* block) override {
        return guarded([&] {
            double column = 0, row = 0;
            check(topLeft->get_X(&column));
            check(topLeft->get_Y(&row));
            const auto part = planeOf(block, 0).as<uint8_t>();
            // Makes room at the first block. Later calls ask for the same size and leave the
            // pixels of earlier blocks as they are.
            pixels.resize(static_cast<size_t>(width * height));
            // With a width of 1025, cell (1, 2) of a block that starts at column 256 and row 0
            // goes to (2 + 0) * 1025 + 1 + 256 = 2307. A block that reaches past the end of the
            // vector makes at() throw instead of writing elsewhere.
            for (int32_t y = 0; y < part.height; ++y)
                for (int32_t x = 0; x < part.width; ++x)
                    pixels.at(static_cast<size_t>((y + static_cast<int32_t>(row)) * width + x) +
                              static_cast<size_t>(column)) = part.at(x, y);
        });
    }
    HRESULT Erase(IPnt*, IPixelBlock*) override { return E_NOTIMPL; }
    HRESULT Refresh() override { return S_OK; }

    int32_t width = 0, height = 0;
    Ref<IEnvelope> extent;
    std::vector<uint8_t> pixels;
};

TEST_F(Generation, DatasetsWithoutAFileAreWrittenByTheCaller) {
    const std::string source = raster("source.tif", true), target = raster("target.tif", false);
    const Ref<IUnknown> input = openDataset(source);
    check(helper_->put_InstanceCount(4));
    // The dataset around the target doesn't reveal its file, so other processes could not open it.
    // It must be filled all the same, although four instances are set.
    check(helper_->Generate(input.get(), nullptr, Ref<IRasterDataset>(make<Foreign>(openDataset(target))).get(),
                            nullptr));
    EXPECT_EQ(pixelsIn(target), pixelsIn(source));

    const auto canvas = make<Canvas>();
    const Ref<IRasterDataset> output = make<Foreign>(canvas.query<IUnknown>());
    // The canvas is 0 x 0 cells, and nothing tells yet how large the output shall be.
    EXPECT_EQ(helper_->Generate(input.get(), nullptr, output.get(), nullptr), E_PENDING);
    // The template supplies the shape that the canvas lacks. The same call as before then
    // succeeds.
    check(helper_->putref_TemplateRasterInfo(newRasterInfo(*RasterSource::open(source)->shape()).get()));
    check(helper_->Generate(input.get(), nullptr, output.get(), nullptr));
    EXPECT_EQ(canvas->pixels, pixelsIn(source));
}

TEST_F(Generation, OnlyTilesThatAreWantedAreTouched) {
    const std::string source = raster("source.tif", true), target = raster("target.tif", false);
    const Ref<IUnknown> input = openDataset(source), output = openDataset(target);
    const auto reference = newReference(SpatialReference::fromCode(32633));
    // Covers columns 9 to 19 and rows 3 to 13, since (500001 - 500000.1) / 0.1 = 9 and (5500000.3
    // - 5500000) / 0.1 = 3. All of it lies in the first block.
    const Box2 place{500001, 5499999, 500002, 5500000};
    check(helper_->put_BundleFactor(3));  // the extent is aligned to blocks, not to tiles
    // The same area is refused as a polygon and accepted as an envelope below. Polygons are given
    // as the option Boundary or as the mask of a band.
    EXPECT_EQ(
        helper_->Generate(input.get(), newGeometry(polygonOf(place), reference.get()).get(), output.get(), nullptr),
        E_INVALIDARG);
    check(helper_->Generate(input.get(), newEnvelope(place, reference.get()).get(), output.get(), nullptr));
    check(helper_->put_LOD(0));
    EXPECT_EQ(helper_->Generate(input.get(), nullptr, output.get(), nullptr), E_INVALIDARG) << "no level of the output";
    check(helper_->put_LOD(-1));
    // The measurement below works on whole tiles, so these must be as small as a block for its
    // mean to match the one block that was filled.
    check(helper_->put_BundleFactor(1));
    const std::vector<uint8_t> all = pixelsIn(source), some = pixelsIn(target);
    double sum = 0;
    for (int32_t i = 0; i < columns * rows; ++i) {
        // A tile of factor 3 would reach to column 768, but just the 256 x 256 cells of the first
        // block may be filled.
        const bool isIn = i % columns < 256 && i / columns < 256;
        ASSERT_EQ(some[static_cast<size_t>(i)], isIn ? all[static_cast<size_t>(i)] : 0) << i;
        sum += some[static_cast<size_t>(i)];
    }
    set("Boundary", Variant(newGeometry(polygonOf(place), reference.get())));
    check(helper_->ComputeStatisticsHistogram(input.get(), nullptr, 1, 1, {}, nullptr));
    // The sum runs over the output, where all cells outside of the block are 0, and no cell inside
    // is NoData. Dividing by 256 * 256 thus gives the mean of the tile that the boundary touches.
    EXPECT_NEAR(RasterSource::open(source)->info()->bands.at(0).statistics->mean, sum / (256 * 256), 1e-9);

    // Starts over with an empty output, as the block filled above would hide a run that does
    // nothing.
    std::filesystem::remove(target);
    const Ref<IUnknown> unmasked = openDataset(raster("target.tif", false));
    Ref<IRasterBand> band;
    check(input.query<IRasterBandCollection>()->Item(0, band.out()));
    // The polygon is now the mask of the input's band, and the run gets no extent. The result must
    // be the same single block.
    check(band.query<IRasterMaskPrivate>()->putref_FirstMask(newGeometry(polygonOf(place), reference.get()).get()));
    check(helper_->Generate(input.get(), nullptr, unmasked.get(), nullptr));
    EXPECT_EQ(pixelsIn(target), some);

    // A source without valid pixels overwrites existing ones, unless NOFILL is set.
    const Ref<IUnknown> nothing = openDataset(raster("nothing.tif", false));
    set("NOFILL", 1);
    // With NOFILL the cells without data are skipped, so the block from before survives.
    check(helper_->Generate(nothing.get(), nullptr, unmasked.get(), nullptr));
    EXPECT_EQ(pixelsIn(target), some);
    set("NOFILL", 0);
    check(helper_->Generate(nothing.get(), nullptr, unmasked.get(), nullptr));
    EXPECT_EQ(pixelsIn(target), pixelsIn(path("nothing.tif")));
    check(helper_->put_ComputeStatistics(VARIANT_TRUE));
    EXPECT_EQ(helper_->Generate(nothing.get(), nullptr, unmasked.get(), nullptr), S_OK) << "the pixels are there";
    // Measuring alone has nothing to show without a valid pixel and fails, whereas generating with
    // statistics still succeeds because its main work is done.
    EXPECT_EQ(helper_->ComputeStatisticsHistogram(nothing.get(), nullptr, 1, 1, {}, nullptr), E_FAIL);
}

TEST_F(Generation, WhatIsMeasuredOfACatalogOrItsImagesStays) {
    const std::vector<std::string> images{raster("a.tif", true)};
    // Opens the dataset by its name at each call rather than asking the object that was measured,
    // so the answer doesn't depend on what that object holds.
    const auto firstOf = [](const std::string& name) {
        Ref<IRasterBand> band;
        check(openDataset(name).query<IRasterBandCollection>()->Item(0, band.out()));
        return band;
    };
    // The same is done once by the helper and once by the dataset's own editing interface, each
    // time with a new catalog.
    for (const bool byHelper : {true, false}) {
        const std::string city = path(byHelper ? "City.qmd" : "Town.qmd");
        const auto catalog = create<IMosaicDatasetEdit>(classes::MosaicDataset);
        check(catalog->Create(Bstr(city), newReference(SpatialReference::fromCode(32633)).get()));
        check(catalog->AddItems(newStringArray(images).get(), nullptr, nullptr, nullptr));
        // The catalog is measured first and its single image second, which can show whether
        // measuring an image throws away what is known of the catalog.
        for (const std::string& name : {city, city + "/Raster.OBJECTID=1"}) {
            SCOPED_TRACE(name);
            const Ref<IUnknown> dataset = openDataset(name);
            if (byHelper) {
                check(helper_->ComputeStatisticsHistogram(dataset.get(), nullptr, 1, 1, {}, nullptr));
                check(helper_->BuildRasterAttributeTable(dataset.get(), nullptr));
            } else {
                check(dataset.query<IRasterDatasetEdit2>()->ComputeStatistics(0));
                check(dataset.query<IRasterDatasetEdit2>()->BuildAttributeTable());
            }
            // In the second pass this asks for the catalog again, after the image was measured.
            for (const std::string& measured : {city, name}) {
                VARIANT_BOOL hasStatistics = VARIANT_FALSE, hasTable = VARIANT_FALSE;
                check(firstOf(measured)->HasStatistics(&hasStatistics));
                check(firstOf(measured)->HasTable(&hasTable));
                EXPECT_TRUE(hasStatistics && hasTable);
            }
        }
    }
}

TEST_F(Generation, ClassesKeepTheirNamesWhenTheyAreCounted) {
    const Ref<IUnknown> input = openDataset(raster("source.tif", true));
    const auto file = fileBehind(input);
    // The source has the values 1 to 200, so 7 occurs while 222 and 223 don't. Of these two, 222
    // has a class name and 223 just a colour.
    file->setTable(1, {{"Value", std::vector<int64_t>{7, 222, 223}},
                       {"Class", std::vector<std::string>{"sand", "lava", ""}},
                       {"Red", std::vector<int64_t>{1, 2, 3}}});
    check(helper_->BuildRasterAttributeTable(input.get(), nullptr));
    const AttributeTable table = columnsOf(openValueTable(file, 1).value());
    const auto& values = std::get<std::vector<int64_t>>(columnNamed(table, "Value")->cells);
    const auto& counts = std::get<std::vector<int64_t>>(columnNamed(table, "Count")->cells);
    const auto& classes = std::get<std::vector<std::string>>(columnNamed(table, "Class")->cells);
    // 7 keeps its name, 8 is new and gets an empty one, and 222 stays with a count of 0 because
    // its name would be lost otherwise.
    for (const auto& [value, name, occurs] : {std::tuple(7, "sand", true), {8, "", true}, {222, "lava", false}}) {
        // A value that isn't found gives the size of the list as its row, which the next check
        // catches before the other columns are read with it.
        const auto row = static_cast<size_t>(std::ranges::find(values, value) - values.begin());
        ASSERT_LT(row, values.size()) << value;
        EXPECT_EQ(classes[row], name);
        EXPECT_EQ(counts[row] > 0, occurs);
    }
    EXPECT_EQ(std::ranges::find(values, 223), values.end()) << "only its colour is known";
}

TEST_F(Generation, SlicesAreMeasuredOneByOne) {
    writeSea(path("sea.nc"));
    EXPECT_EQ(helper_->BuildRasterAttributeTable(openDataset(path("sea.nc")).get(), nullptr), E_INVALIDARG)
        << "no whole numbers";
    writeSea(path("counts.nc"), GDT_Int32);
    const Ref<IUnknown> sea = openDataset(path("counts.nc"));
    check(helper_->put_InstanceCount(4));
    check(helper_->ComputeStatisticsHistogram(sea.get(), nullptr, 1, 1, {}, nullptr));
    check(helper_->BuildRasterAttributeTable(sea.get(), nullptr));
    const auto info = fileBehind(sea)->info();
    // Slice 2, for example, holds 40 to 59, whose mean is 2 * 20 + 9.5 = 49.5. Slices mixed up or
    // measured together would give other means.
    for (size_t slice = 0; slice < 6; ++slice)
        EXPECT_EQ(info->bands.at(slice).statistics->mean, static_cast<double>(slice) * 20 + 9.5);
    const AttributeTable table = columnsOf(openValueTable(fileBehind(sea), 1).value());
    // Two columns come first and then one for each of the 6 slices. Slices are numbered from 0, so
    // that of slice 2 is at index 2 + 2 = 4.
    ASSERT_EQ(table.size(), 2u + 6);
    EXPECT_EQ(table[4].name, "Count_S2");
    const auto& values = std::get<std::vector<int64_t>>(table[0].cells);
    ASSERT_EQ(values.size(), 120u);
    for (size_t i = 0; i < values.size(); ++i) {
        const double count = std::get<std::vector<double>>(table[4].cells)[i];
        // Values 40 to 59 belong to slice 2 and occur once there; all others must have a count
        // different from 1 in its column.
        EXPECT_EQ(count == 1, values[i] / 20 == 2) << values[i];
    }
}

// The second band is 500 minus twice the first, so the covariances follow from the variance of the
// first alone and needn't be computed a second time here.
TEST_F(Generation, StatisticsTellHowBandsGoTogether) {
    NewRaster shape;
    shape.columns = 600;
    shape.rows = 500;
    shape.bands = 2;
    shape.type = PT_S16;
    RasterWriter writer(path("pair.tif"), formatNamed("TIFF"), shape);
    const Ref<IPixelBlock> block = newPixelBlock({2, 600, 500, PT_S16});
    for (int32_t y = 0; y < 500; ++y)
        for (int32_t x = 0; x < 600; ++x) {
            const auto value = static_cast<int16_t>((x * 3 + y * 7) % 200);
            planeOf(block.get(), 0).as<int16_t>().at(x, y) = value;
            // Runs from 500 down to 500 - 2 * 199 = 102, which fits into 16 bits.
            planeOf(block.get(), 1).as<int16_t>().at(x, y) = static_cast<int16_t>(500 - 2 * value);
        }
    writer.write(0, 0, planesOf(block.get()));
    writer.finish();
    check(helper_->put_BundleFactor(1));
    check(helper_->ComputeStatisticsHistogram(openDataset(path("pair.tif")).get(), nullptr, 1, 1, {}, nullptr));
    const auto info = RasterSource::open(path("pair.tif"))->info();
    const double variance = std::pow(info->bands.at(0).statistics->standardDeviation, 2);
    // A factor of -2 enters the covariance of the two bands once and the variance of the second
    // band twice, which makes -2 and 4 times the variance.
    const std::vector<std::vector<double>> wanted{{variance, -2 * variance}, {-2 * variance, 4 * variance}};
    for (size_t band = 0; band < 2; ++band) {
        // Each band gives one row of the matrix, with an entry for every band.
        Ref<IRasterBand> shown;
        Ref<IRasterStatistics> statistics;
        Variant covariances;
        check(openDataset(path("pair.tif"))
                  .query<IRasterBandCollection>()
                  ->Item(static_cast<int32_t>(band), shown.out()));
        check(shown->get_Statistics(statistics.out()));
        check(statistics.query<IRasterStatistics2>()->get_Covariances(covariances.out()));
        const std::vector<double> found = covariances.list<double>();
        ASSERT_EQ(found.size(), 2u);
        for (size_t other = 0; other < 2; ++other) EXPECT_NEAR(found[other], wanted[band][other], variance * 1e-5);
        // The entry of a band with itself must be exactly the square of its stored deviation, not
        // just close to it.
        EXPECT_EQ(found[band], std::pow(info->bands.at(band).statistics->standardDeviation, 2));
    }
}

// Follows the log of failed tiles through a series of runs. Each step starts from the log and
// options that the one before left behind, so steps can't be moved or left out without changing
// what later ones expect.
TEST_F(Generation, WhatFailedIsMadeLater) {
    const std::string source = raster("source.tif", true), target = raster("target.tif", false);
    const Ref<IUnknown> input = openDataset(source), output = openDataset(target);
    const auto executor = make<Faulty>();
    check(helper_->put_BundleFactor(1));
    check(helper_->putref_DistributedCommander(Ref<ICommandExecution>(executor).get()));
    // Forgets the tiles of the last run, so `ran` tells about one run alone. The list `broken`
    // stays as the step has set it.
    const auto generate = [&] {
        executor->ran.clear();
        return helper_->Generate(input.get(), nullptr, output.get(), nullptr);
    };
    executor->broken = {{1024, 768}};
    EXPECT_EQ(generate(), STG_E_READFAULT);  // without retries or filling no log is written
    set("_Retry_", 1);
    executor->broken = {{256, 0}, {1024, 768}};
    EXPECT_EQ(generate(), static_cast<HRESULT>(0x80048058));
    // All 20 tiles are tried, and the two that failed are tried once more.
    EXPECT_EQ(executor->ran.size(), 20u + 2u);
    EXPECT_NE(pixelsIn(target), pixelsIn(source));

    set("_Fill_", 1);
    check(helper_->put_BundleFactor(3));  // the log keeps its own tile size
    // The log lists two tiles by now. The one at (256, 0) succeeds this time and leaves the list,
    // the other stays.
    executor->broken = {{1024, 768}};
    EXPECT_EQ(generate(), static_cast<HRESULT>(0x80048058));
    executor->broken.clear();
    EXPECT_EQ(generate(), S_OK);
    // Just the last missing tile is made, and still as a tile of one block, although the factor is
    // 3 now.
    EXPECT_EQ(executor->ran, (std::vector<std::pair<int32_t, int32_t>>{{1024, 768}}));
    EXPECT_EQ(pixelsIn(target), pixelsIn(source));
    // The output is complete, so there is no log from which anything could be filled.
    EXPECT_EQ(generate(), static_cast<HRESULT>(0x80048059));

    set("_Fill_", 0);
    check(helper_->put_BundleFactor(1));
    // Three of 20 tiles are too many, and the run gives up with another code than for the one or
    // two failures above. Of 56 tiles three are accepted, as a later test shows.
    executor->broken = {{0, 0}, {256, 0}, {512, 0}};
    EXPECT_EQ(generate(), static_cast<HRESULT>(0x8004805A));

    executor->broken = {{0, 0}};
    EXPECT_EQ(generate(), static_cast<HRESULT>(0x80048058));
    executor->broken.clear();
    EXPECT_EQ(generate(), S_OK);  // a complete run deletes the log
    set("_Fill_", 1);
    EXPECT_EQ(generate(), static_cast<HRESULT>(0x80048059));

    set("_Fill_", 0);
    executor->broken = {{0, 0}};
    // Leaves a log with one tile, which the next run must not leave in place when it gives up.
    EXPECT_EQ(generate(), static_cast<HRESULT>(0x80048058));
    executor->broken = {{0, 0}, {256, 0}, {512, 0}};
    EXPECT_EQ(generate(), static_cast<HRESULT>(0x8004805A));
    executor->broken.clear();
    set("_Fill_", 1);
    EXPECT_EQ(generate(), static_cast<HRESULT>(0x80048059)) << "one tile was taken for all that is missing";

    // A run over a part of the output keeps older failures outside of the part in the log, and removes those inside
    // that it filled.
    set("_Fill_", 0);
    executor->broken = {{0, 0}, {1024, 768}};
    EXPECT_EQ(generate(), static_cast<HRESULT>(0x80048058));
    // Covers columns 9 to 499 in the first rows and so the tiles at (0, 0) and (256, 0). The first
    // is filled now and leaves the log, the second fails and enters it, and (1024, 768) lies
    // outside and stays listed.
    const auto part =
        newEnvelope({500001, 5499999, 500050, 5500000}, newReference(SpatialReference::fromCode(32633)).get());
    executor->broken = {{256, 0}};
    EXPECT_EQ(helper_->Generate(input.get(), part.get(), output.get(), nullptr), static_cast<HRESULT>(0x80048058));
    executor->broken.clear();
    set("_Fill_", 1);
    EXPECT_EQ(generate(), S_OK);
    EXPECT_EQ(executor->ran, (std::vector<std::pair<int32_t, int32_t>>{{256, 0}, {1024, 768}}));

    set("_Fill_", 0);
    set("_Recycle_", 3);
    // Two instances with three tiles each make batches of 6. The 20 tiles come as 6, 6, 6 and 2,
    // with new workers between the batches, hence three times.
    check(helper_->put_InstanceCount(2));
    EXPECT_EQ(generate(), S_OK);
    EXPECT_EQ(executor->reasons, std::vector<HRESULT>(3, static_cast<HRESULT>(0x8004805A))) << "20 tiles, 6 at a time";

    // The runner stops in the second batch. The other 13 tiles must then be made without it, which
    // is why the run succeeds and the pixels are complete while `ran` stays at 7.
    executor->most = 7;
    std::filesystem::remove(target);
    const Ref<IUnknown> again = openDataset(raster("target.tif", false));
    executor->ran.clear();
    EXPECT_EQ(helper_->Generate(input.get(), nullptr, again.get(), nullptr), S_OK);
    EXPECT_EQ(pixelsIn(target), pixelsIn(source));
    EXPECT_EQ(executor->ran.size(), 7u);
}

// Decides what happens to old pixels under a tile that failed when the source has no data there.
// They are cleared if the filling run itself clears, or if the log says that the runs it comes
// from did; a log that doesn't tell leaves it to the filling run.
TEST_F(Generation, WhatWasToBeClearedIsClearedLater) {
    const Ref<IUnknown> nothing = openDataset(raster("nothing.tif", false));
    const auto executor = make<Faulty>();
    check(helper_->put_BundleFactor(1));
    check(helper_->putref_DistributedCommander(Ref<ICommandExecution>(executor).get()));
    set("_Retry_", 1);
    struct Case {
        const char* name;
        // The first three say whether NOFILL is set in the full run, in the run over a part and in
        // the run that fills. `isOldLog` takes that entry out of the log, and `remains` is the
        // outcome expected for the first pixel.
        bool firstKeeps, secondKeeps, laterKeeps, isOldLog, remains;
    };
    for (const Case& one :
         {Case{"cleared", false, false, true, false, false}, Case{"kept", true, true, true, false, true},
          Case{"cleared at last", true, true, false, false, false},
          Case{"by a log that doesn't tell", false, false, true, true, true},
          Case{"only one of two runs cleared", false, true, true, false, true}}) {
        SCOPED_TRACE(one.name);
        const std::string target = raster(std::string(one.name) + ".tif", true);
        const Ref<IUnknown> output = openDataset(target);
        // The first pixel is (0 * 3 + 0 * 7) % 200 + 1 = 1, different from the 0 that clearing
        // leaves.
        const uint8_t before = pixelsIn(target)[0];
        ASSERT_NE(before, 0);
        const auto run = [&](bool keeps, std::pair<int32_t, int32_t> broken, IUnknown* part) {
            set("NOFILL", keeps);
            executor->broken = {broken};
            return helper_->Generate(nothing.get(), part, output.get(), nullptr);
        };
        set("_Fill_", 0);
        // The tile with the first pixel fails, so that pixel keeps its value until the log is
        // filled, whatever NOFILL says here.
        EXPECT_EQ(run(one.firstKeeps, {0, 0}, nullptr), static_cast<HRESULT>(0x80048058));
        // Lies inside the very last cell, which spans 500102.5 to 500102.6, so the run consists of
        // the tile at (1024, 768) alone. Its failure joins the first one in the log, which then
        // stems from two runs that may differ in NOFILL.
        const auto end = newEnvelope({500102.52, 5499923.42, 500102.58, 5499923.48},
                                     newReference(SpatialReference::fromCode(32633)).get());
        EXPECT_EQ(run(one.secondKeeps, {1024, 768}, end.get()), static_cast<HRESULT>(0x80048058));
        if (one.isOldLog) {
            const auto properties = output.query<IRasterKeyProperties>();
            Variant log;
            check(properties->GetProperty(Bstr("log"), log.out()));
            Json json = jsonOf(log.object<IJSONObject>().get());
            // Also proves that the entry was there; otherwise the case would test nothing.
            ASSERT_EQ(json.erase("NOFILL"), 1u);
            check(properties->SetProperty(Bstr("log"), Variant(newJsonObject(json))));
        }
        set("_Fill_", 1);
        // No tile starts at (-1, -1), so all tiles in the log succeed now.
        EXPECT_EQ(run(one.laterKeeps, {-1, -1}, nullptr), S_OK);
        EXPECT_EQ(pixelsIn(target)[0], one.remains ? before : 0);
    }
}

TEST_F(Generation, ThreeOfManyMayFailAgain) {
    NewRaster shape;
    // 56 tiles
    shape.columns = 2048;
    // 2048 / 256 = 8 tiles across and 1792 / 256 = 7 down.
    shape.rows = 1792;
    shape.options = {"TILED=YES", "BLOCKXSIZE=256", "BLOCKYSIZE=256"};
    for (const char* name : {"source.tif", "target.tif"}) RasterWriter(path(name), formatNamed("TIFF"), shape).finish();
    const Ref<IUnknown> input = openDataset(path("source.tif")), output = openDataset(path("target.tif"));
    const auto executor = make<Faulty>();
    check(helper_->put_BundleFactor(1));
    check(helper_->putref_DistributedCommander(Ref<ICommandExecution>(executor).get()));
    set("_Retry_", 1);
    // First a full run in which three of 56 tiles fail, then a filling run in which all three it
    // tries fail again. Both must keep the log, so the failures are weighed against the whole
    // output and not against the tiles of the run.
    for (const int32_t fills : {0, 1}) {
        set("_Fill_", fills);
        executor->broken = {{0, 0}, {256, 0}, {512, 0}};
        EXPECT_EQ(helper_->Generate(input.get(), nullptr, output.get(), nullptr), static_cast<HRESULT>(0x80048058));
    }
    executor->broken.clear();
    executor->ran.clear();
    EXPECT_EQ(helper_->Generate(input.get(), nullptr, output.get(), nullptr), S_OK);
    // Filling is still set from the loop, and the log still lists exactly the three tiles.
    EXPECT_EQ(executor->ran.size(), 3u);
}

TEST_F(Generation, ARasterIsMergedWhereItLies) {
    const std::string source = raster("source.tif", true), target = raster("target.tif", false);
    const Ref<IUnknown> output = openDataset(target);
    const auto properties = output.query<IRasterKeyProperties>();
    // The helper keeps its list of failed tiles under this name as well, so a text that isn't such
    // a list must neither be read as one nor be deleted.
    check(properties->SetProperty(Bstr("log"), Variant("flight 12")));
    const Ref<IRaster> part = rasterBehind(Variant(source));
    check(helper_->put_BundleFactor(1));
    check(helper_->put_InstanceCount(4));
    EXPECT_EQ(helper_->CanMosaic(part.get(), nullptr), S_OK);
    const Ref<IRaster> bent = rasterBehind(Variant(source));
    // Rotates just this raster object; `part` is a second one of the same file and stays upright.
    check(create<IRasterGeometryProc>(classes::RasterGeometryProc)->Rotate(nullptr, 30, bent.get()));
    EXPECT_EQ(helper_->CanMosaic(bent.get(), nullptr), S_FALSE);
    // Operator 7 adds up pixels.
    for (int32_t i = 0; i < 2; ++i) check(helper_->Mosaic(part.get(), 7, output.get(), nullptr));
    const std::vector<uint8_t> once = pixelsIn(source), twice = pixelsIn(target);
    for (size_t i = 0; i < once.size(); i += 97) ASSERT_EQ(twice[i], std::min(255, 2 * once[i])) << i;

    // The operator of the last run must not affect the next one.
    check(helper_->Generate(openDataset(source).get(), nullptr, output.get(), nullptr));
    EXPECT_EQ(pixelsIn(target), once);
    Variant log;
    check(properties->GetProperty(Bstr("log"), log.out()));
    EXPECT_EQ(log.text(), "flight 12") << "somebody else's, and no list of failed tiles";
    // Input and output are the same dataset, so tiles would be read while they are written.
    EXPECT_EQ(helper_->Generate(output.get(), nullptr, output.get(), nullptr), E_INVALIDARG);
    EXPECT_EQ(helper_->Mosaic(openDataset(source).get(), 1, output.get(), nullptr), E_INVALIDARG);
}

// Adds a raster in UTM zone 1, which reaches over the 180th meridian, to one of the whole globe.
// The globe starts once at -180 degrees, where the islands fall onto both ends of the rows, and
// once at 0, where they lie together in the middle.
TEST_F(Generation, ARasterAcrossTheDateLineIsMergedOnBothSides) {
    const auto filled = [&](const char* name, int code, const std::array<double, 6>& transform, int32_t width,
                            double value) {
        NewRaster shape;
        shape.columns = width;
        shape.rows = 40;
        shape.type = PT_U8;
        shape.noData = 0;
        shape.transform = transform;
        shape.reference = SpatialReference::fromCode(code);
        shape.options = {"TILED=YES", "BLOCKXSIZE=256", "BLOCKYSIZE=256"};
        RasterWriter writer(path(name), formatNamed("TIFF"), shape);
        const OwnedPlane pixels(width, 40, PT_U8);
        fillPlane(pixels.plane(), value);
        // Marks all cells as valid, whatever the mask of a new plane is.
        pixels.plane().mask.setAll();
        writer.write(0, 0, {&pixels.plane(), 1});
        writer.finish();
        return path(name);
    };
    // 30 cells of 5000 metres reach from 400 to 250 km west of the zone's central meridian at -177
    // degrees. Near the equator that is from about 179.4 degrees east to 179.25 degrees west.
    const std::string islands = filled("islands.tif", 32601, {100000, 5000, 0, 200000, 0, -5000}, 30, 7);
    check(helper_->put_BundleFactor(1));
    for (const double left : {-180.0, 0.0}) {
        SCOPED_TRACE(left);
        const std::string earth =
            filled(left < 0 ? "earth.tif" : "climate.tif", 4326, {left, 0.25, 0, 5, 0, -0.25}, 1440, 1);
        check(helper_->Mosaic(rasterBehind(Variant(islands)).get(), 7, openDataset(earth).get(), nullptr));
        const OwnedPlane merged(1440, 40, PT_U8);
        RasterSource::open(earth)->read(1, {0, 0, 1440, 40}, merged.plane());
        const auto at = [&](double longitude) {
            // Four cells make a degree: with the left edge at -180, longitude 179.8 is column
            // 1439, the last one, and -179.8 is column 0. Row 16 starts at 5 - 16 * 0.25 = 1
            // degree north, which the islands cover.
            return merged.plane().as<uint8_t>().at(static_cast<int32_t>((longitude - left) * 4), 16);
        };
        // 1 from the globe plus 7 from the islands.
        EXPECT_EQ(at(179.8), 8);
        EXPECT_EQ(at(left < 0 ? -179.8 : 180.2), 8);
        // Far from the islands nothing may be added, as would happen if their extent were taken
        // the long way round the globe.
        EXPECT_EQ(at(170), 1);
    }
}

TEST(BundleLog, DamagedOnesAreRefused) {
    BundleLog log{{{10, 20, 1, 1, 0, 0}, 256, 512}, {{}, {}}};
    log.record({3, 16}, E_FAIL, "first\r\nsecond");
    const Json stored = log.toJson();
    // Row and column are written in hexadecimal with four digits: row 16 becomes 0010 and column 3
    // becomes 0003.
    EXPECT_EQ(stored["errors"][0]["id"], "R0010C0003");
    // The message ends at the first line break.
    EXPECT_EQ(stored["errors"][0]["message"], "first");
    EXPECT_EQ(BundleLog::fromJson(stored).toFill(), (std::vector<TilePlace>{{3, 16}}));
    Json sliced = stored;
    sliced["errors"].push_back(stored["errors"][0]);
    sliced["errors"][0]["id"] = "S0001R0010C0003";
    sliced["errors"][1]["id"] = "S0002R0010C0003";
    // The two entries differ just in the slice. A tile contains all slices, so it is to be filled
    // once.
    EXPECT_EQ(BundleLog::fromJson(sliced).toFill(), (std::vector<TilePlace>{{3, 16}}));
    // Each pair is a place in the log and a value that makes it unusable: a tile height of 0,
    // wrong types, an identifier that is cut short, and a pass that is negative or far beyond 32
    // bits.
    const std::pair<const char*, Json> faults[]{{"/by", 0},
                                                {"/bx", "wide"},
                                                {"/errors", 5},
                                                {"/errors/0/id", "R1"},
                                                {"/errors/0/pass", -1},
                                                {"/errors/0/pass", 1e18}};
    for (const auto& [place, value] : faults) {
        // Starts from the intact log each time, so one fault alone must be enough to refuse it.
        Json damaged = stored;
        damaged[Json::json_pointer(place)] = value;
        EXPECT_THROW(BundleLog::fromJson(damaged), Failure) << place;
    }
}

}  // namespace
}  // namespace vexa
