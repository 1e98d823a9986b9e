// Commands on rasters: what they write, compared with GDAL, with one worker and with many.
#include <vexa/command_generators.h>
#include <vexa/function_raster.h>
#include <vexa/job_listeners.h>
#include <vexa/memoizer.h>
#include <vexa/mosaic.h>
#include <vexa/statistics.h>

#include "command/new_command.h"
#include "command/open_input.h"
#include "command/run_commands.h"
#include "platform/com/object.h"
#include "platform/core/file.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/slices/band_slices.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_store/slices/slices.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/slices/test_variables.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <latch>
#include <sys/resource.h>
#include <thread>

namespace vexa {
namespace {

// Base of the tests: it writes small rasters with pixels that can be worked out by hand, runs
// commands through a commander as a client would, and reads files back as bytes for comparison.
// The tests also call GDAL's command line tools, which have to be installed.
class RasterCommands : public TestFolder {
protected:
    // A raster of x + y * 7 modulo 250, with one NoData pixel.
    std::string ramp(const std::string& name, int32_t width, int32_t height, double left = 500000, double top = 5500000,
                     double cell = 10, rstPixelType type = PT_U8) {
        // Pixel (0, 0) is 1, (3, 2) is 3 + 14 + 1 = 18, and (250, 0) is 1 again. Values lie
        // between 1 and 250, so 0 stays free for holes in pixelsIn(). The factor 7 makes a shift
        // by a row differ from one by a column.
        const std::string file = path(name);
        NewRaster shape;
        shape.columns = width;
        shape.rows = height;
        shape.bands = 1;
        shape.type = type;
        shape.transform = {left, cell, 0, top, 0, -cell};
        shape.reference = SpatialReference::fromCode(32633);
        RasterWriter writer(file, formatNamed("TIFF"), shape);
        const Ref<IPixelBlock> block = newPixelBlock({1, width, height, type});
        visitPlane(planeOf(block.get(), 0), [&](auto view) {
            for (int32_t y = 0; y < height; ++y)
                for (int32_t x = 0; x < width; ++x)
                    view.at(x, y) = static_cast<typename decltype(view)::Value>((x + y * 7) % 250 + 1);
        });
        writer.write(0, 0, planesOf(block.get()));
        writer.finish();
        return file;
    }
    static Ref<IPropertySet> arguments(std::initializer_list<std::pair<const char*, Variant>> values) {
        const auto set = newPropertySet();
        for (const auto& [name, value] : values) setProperty(set.get(), name, value);
        return set;
    }
    // Each call has its own commander. Unless another one lives on the thread, its end closes the
    // datasets that the command kept open, and the next call starts from the files.
    static HRESULT run(const char* name, std::initializer_list<std::pair<const char*, Variant>> values,
                       Variant* result = nullptr) {
        Variant ignored;
        const auto commander = create<IRasterCommander>(classes::RasterCommander);
        const HRESULT answer =
            commander->Execute(Bstr(name), Variant(arguments(values)), (result ? result : &ignored)->out());
        return answer;
    }
    static Variant envelope(const Box2& box, int32_t code = 32633) {
        return Variant(newEnvelope(box, newReference(SpatialReference::fromCode(code)).get()));
    }
    // Reads the first band, converted to 8 bits. Invalid pixels become 0, so two files agree only
    // when their holes agree as well, as long as no valid pixel is 0.
    static std::vector<uint8_t> pixelsIn(const std::string& file) {
        const auto source = RasterSource::open(file);
        const auto info = source->info();
        const Ref<IPixelBlock> block = newPixelBlock({1, info->columns, info->rows, PT_U8});
        const Plane plane = planeOf(block.get(), 0);
        source->read(1, {0, 0, static_cast<double>(info->columns), static_cast<double>(info->rows)}, plane);
        const auto* bytes = static_cast<const uint8_t*>(plane.pixels);
        std::vector<uint8_t> all(bytes, bytes + plane.size());
        for (size_t i = 0; i < all.size(); ++i)
            if (!plane.mask.isValid(i)) all[i] = 0;
        return all;
    }
    // Gives 0 when the command succeeded. Its output is dropped, so a failing tool shows only by
    // this value.
    static int shell(const std::string& command) { return std::system((command + " > /dev/null 2>&1").c_str()); }
};

// The batch as a whole succeeds although item 5 names a file that doesn't exist. Its failure
// appears in the status of its own record, and the other 23 commands still run, with one worker as
// with eight.
TEST_F(RasterCommands, BatchTellsEachOnceAndGoesOnAfterAFailure) {
    constexpr int32_t count = 24;
    for (const int32_t workers : {1, 8}) {
        const auto subcommands = create<IVariantArray>(classes::VariantArray);
        for (int32_t i = 0; i < count; ++i) {
            const std::string name = "r" + std::to_string(workers) + "_" + std::to_string(i) + ".tif";
            const std::string file = i == 5 ? path("missing.tif") : ramp(name, 60 + i, 50);
            check(subcommands->Add(
                Variant(arguments({{"ID", i}, {"Argument", Variant(arguments({{"Raster", file}}))}}))));
        }
        const auto batch =
            newCommand("CalculateStatistics", 1,
                       Variant(arguments({{"Subcommands", Variant(subcommands)}, {"Concurrency", workers}})),
                       classes::MultithreadedCommand);
        Variant result;
        ASSERT_EQ(batch.query<IRasterCommand2>()->Execute(result.out()), S_OK);
        const auto records = result.object<IVariantArray>();
        int32_t found = 0;
        check(records->get_Count(&found));
        ASSERT_EQ(found, count);
        std::set<int32_t> ids;
        for (int32_t i = 0; i < count; ++i) {
            Variant record;
            int32_t id = 0;
            check(records->get_Element(i, record.out()));
            const auto set = record.object<IPropertySet>();
            check(property(set.get(), "Command").object<IRasterCommand>()->get_ID(&id));
            // With 24 records and no ID twice, each command is told once. The order of the records
            // isn't tested.
            EXPECT_TRUE(ids.insert(id).second);
            EXPECT_EQ(failed(property(set.get(), "Status").as<int32_t>()), id == 5) << id;
        }
        const std::string file = path("r" + std::to_string(workers) + "_3.tif");
        const auto statistics = RasterSource::open(file)->info()->bands.at(0).statistics;
        ASSERT_TRUE(statistics);
        double sum = 0;
        const std::vector<uint8_t> pixels = pixelsIn(file);
        for (const uint8_t pixel : pixels) sum += pixel;
        EXPECT_NEAR(statistics->mean, sum / static_cast<double>(pixels.size()), 1e-9);
    }
}

// Await() with a time of 0 moves the batch on by one step; E_PENDING says that there is more to
// do. A file under the path of "CancelFlag" ends a batch early.
TEST_F(RasterCommands, ABatchIsAwaitedInStepsAndStoppedByAFile) {
    const auto batchOf = [&](int32_t count, int32_t workers, double time) {
        const auto subcommands = create<IVariantArray>(classes::VariantArray);
        for (int32_t i = 0; i < count; ++i)
            check(subcommands->Add(
                Variant(arguments({{"ID", i}, {"Argument", Variant(arguments({{"Duration", time}}))}}))));
        return newCommand("Test", 1,
                          Variant(arguments({{"Subcommands", Variant(subcommands)},
                                             {"Concurrency", workers},
                                             {"CancelFlag", path("stop")},
                                             {"JobDirectory", path("jobs")}})),
                          classes::MultithreadedCommand)
            .query<IMultithreadedCommand>();
    };
    std::filesystem::create_directory(path("jobs"));
    Variant result;
    const auto steps = batchOf(3, 1, 0);
    EXPECT_EQ(steps->Await(0, result.out()), static_cast<HRESULT>(0x8000000E));
    ASSERT_EQ(steps->Execute(), S_OK);
    // Three commands on one worker take three calls that answer E_PENDING; the fourth has the
    // result.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(steps->Await(0, result.out()), E_PENDING);
    ASSERT_EQ(steps->Await(0, result.out()), S_OK);
    // With a "JobDirectory" the result is the path of a file there, whose name holds the command's
    // name and ID.
    EXPECT_TRUE(result.text().starts_with(path("jobs") + "/res_Test_1_")) << result.text();
    EXPECT_EQ(listing(), (std::set<std::string>{"jobs"}));

    const auto listener = create<ISocketListener>(classes::SocketListener);  // nobody is connected to it
    // 100 commands of a minute each on 4 workers would take 25 minutes, so only the stop file can
    // end this batch in time.
    const auto long_ = batchOf(100, 4, 60000);
    ASSERT_EQ(long_->Execute(), S_OK);
    std::jthread other([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        std::ofstream(path("stop")) << "now";
    });
    const auto start = std::chrono::steady_clock::now();
    // Await() has to return within a second, including the delay before the file is made, so the
    // running commands can't be left to finish.
    EXPECT_EQ(long_->Await(0x7FFFFFFF, result.out()), E_ABORT);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
}

// BuildPyramids is compared with gdaladdo on a copy of the same file. The "Lock" text becomes part
// of a lock file's name beside the raster; a worker that finds the lock taken leaves the work to
// its holder.
TEST_F(RasterCommands, PyramidsAreThoseOfGdalAndOneWorkerBuildsThem) {
    const std::string file = ramp("big.tif", 2100, 1300), small = ramp("small.tif", 1000, 900);
    // The copy is made before any pyramids exist, so that both programs start from the same
    // pixels.
    std::filesystem::copy_file(file, path("gdal.tif"));
    EXPECT_EQ(run("BuildPyramids", {{"Raster", small}}), static_cast<HRESULT>(0x80048070));
    {
        // While another holds the lock, the command succeeds without building: there are still no
        // pyramids afterwards. The lock ends with this block.
        const FileLock other(file + ".w3.ovr.lock", FileLock::claimed);
        EXPECT_EQ(run("BuildPyramids", {{"Raster", file}, {"Lock", "w3"}}), S_OK);
        EXPECT_FALSE(RasterSource::open(file)->info()->bands[0].pyramids.size() > 0);
    }
    ASSERT_EQ(run("BuildPyramids", {{"Raster", file}, {"Lock", "w3"}, {"Levels", 2}}), S_OK);
    ASSERT_EQ(shell("gdaladdo -r nearest " + path("gdal.tif") + " 2 4"), 0);
    // Overview levels count from 0, so level 1 is the one reduced by 4: 525 by 325 pixels.
    ASSERT_EQ(shell("gdal_translate -oo OVERVIEW_LEVEL=1 " + file + " " + path("ours.tif")), 0);
    ASSERT_EQ(shell("gdal_translate -oo OVERVIEW_LEVEL=1 " + path("gdal.tif") + " " + path("theirs.tif")), 0);
    EXPECT_EQ(pixelsIn(path("ours.tif")), pixelsIn(path("theirs.tif")));

    ASSERT_EQ(shell("gdal_translate -of netCDF " + small + " " + path("a.nc")), 0);
    // A variable in a netCDF file has a name that is no path, and asking for a lock must not make
    // the command fail.
    const std::string variable = "NETCDF:\"" + path("a.nc") + "\":Band1";
    EXPECT_EQ(run("CalculateStatistics", {{"Raster", variable}, {"Lock", "w3"}}), S_OK);

    // A lock file without a holder, as a dead worker leaves it. The validation has to remove it.
    std::ofstream(file + ".dead.ovr.lock") << "";
    Variant messages;
    ASSERT_EQ(
        run("ValidatePyramidsStatistics", {{"Raster", file}, {"Pyramids", true}, {"Statistics", true}}, &messages),
        S_OK);
    EXPECT_FALSE(fileExists(file + ".dead.ovr.lock"));
    const std::vector<std::string> told = valuesOf(messages.object<IStringArray>().get());
    EXPECT_TRUE(std::any_of(told.begin(), told.end(),
                            [](const std::string& text) { return text.starts_with("Statistics don't exist"); }));
}

// Statistics are stored together with the sample they were made from. "SkipExisting" may keep them
// only when the new request asks for the same sample.
TEST_F(RasterCommands, StatisticsOfASampleAreKeptAsSuch) {
    const std::string file = ramp("a.tif", 250, 1);  // 1 to 250
    const auto source = RasterSource::open(file);
    const auto compute = [&](std::vector<double> ignored) {
        EXPECT_EQ(run("CalculateStatistics", {{"Raster", file}, {"IgnoreValues", ignored}, {"SkipExisting", true}}),
                  S_OK);
        // A revision that stays the same shows that the file wasn't written again.
        return source->revision();
    };
    // Without 1 and 250 the values run from 2 to 249. The second, equal request has to leave the
    // file alone.
    const uint64_t first = compute({1, 250});
    EXPECT_EQ(compute({1, 250}), first);
    const auto found = source->info()->bands[0];
    EXPECT_EQ(found.statistics->minimum, 2);
    EXPECT_EQ(found.statistics->maximum, 249);
    EXPECT_TRUE(found.hasHistogram);
    // With nothing ignored, the stored statistics don't fit any more and are computed anew in
    // spite of "SkipExisting", so the minimum is 1 again.
    compute({});
    EXPECT_EQ(source->info()->bands[0].statistics->minimum, 1);
    // The lowest 32-bit float, as files and people write it, is below that float.
    ASSERT_EQ(shell("gdal_create -q -ot Float32 -outsize 9 9 -burn -3.4028234663852886e+38 " + path("low.tif")), 0);
    // As a double, -3.4028235e+38 lies slightly below the pixels' -3.4028234663852886e+38, yet it
    // has to match them. All 81 pixels are then ignored, and the command fails for lack of values.
    EXPECT_EQ(run("CalculateStatistics", {{"Raster", path("low.tif")}, {"IgnoreValues", std::vector{-3.4028235e+38}}}),
              E_FAIL);
    // The statistics of this raster are written by another program, without a histogram.
    const std::string other = ramp("other.tif", 250, 1);
    ASSERT_EQ(shell("gdalinfo -stats " + other), 0);
    // The existing statistics lack a histogram and so don't count as complete: the command
    // computes them despite "SkipExisting".
    ASSERT_EQ(run("CalculateStatistics", {{"Raster", other}, {"SkipExisting", true}}), S_OK);
    EXPECT_TRUE(RasterSource::open(other)->info()->bands[0].hasHistogram);

    // Workers that want different samples of one file don't disturb each other. The statistics are those of the last
    // one.
    const auto arguments = newArray();
    for (int i = 0; i < 40; ++i) {
        const auto own = newPropertySet();
        setProperty(own.get(), "Raster", file);
        // SkipX alternates between 1 and 2, so of 250 columns a command takes 250 or 125.
        setProperty(own.get(), "SkipX", 1 + i % 2);
        check(arguments->Add(own.get()));
    }
    const auto commands = create<IGenericPropertySetCommands>(classes::GenericPropertySetCommands);
    check(commands->Init(Bstr("CalculateStatistics"), nullptr, arguments.get()));
    runCommands(commands.get(), {.workers = 8}, [](CommandResult&) {});
    const StoredStatistics last = *source->info()->bands[0].statistics;
    // Which command comes last is open. What matters is that count and skipX are from the same
    // one.
    EXPECT_EQ(last.count, last.skipX == 1 ? 250 : 125);
}

// The target's blocks of 64 by 64 pixels don't line up with the tiles of 97 by 53, so several
// workers have to change the same block without losing each other's pixels. The result is compared
// with a single run of gdalwarp.
TEST_F(RasterCommands, TilesOfManyWorkersHaveNoSeams) {
    const std::string source = ramp("source.tif", 700, 500), target = path("target.tif"), wanted = path("wanted.tif");
    // These are 680 by 470 cells of 10 units, all inside the source. They begin 10 columns and 10
    // rows from its corner, so the first pixel is 10 + 70 + 1 = 81.
    const std::string frame = " -te 500100 5495200 506900 5499900 -tr 10 10 -ot Byte ";
    ASSERT_EQ(shell("gdalwarp -et 0 " + frame + source + " " + wanted), 0);
    ASSERT_EQ(
        shell(
            "gdal_create -co TILED=YES -co BLOCKXSIZE=64 -co BLOCKYSIZE=64 -ot Byte -outsize 680 470 -a_srs EPSG:32633 "
            "-a_ullr 500100 5499900 506900 5495200 " +
            target),
        0);
    const auto open = openDataset(source).query<IDataset>();  // workers get its name
    const auto subcommands = create<IVariantArray>(classes::VariantArray);
    int32_t id = 0;
    forEachTile(680, 470, 97, 53, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        // Tiles count rows from the top, while boxes have their lower edge first: row 53 with a
        // height of 53 spans 5498840 to 5499370.
        const Box2 tile{500100.0 + x * 10, 5499900.0 - (y + height) * 10, 500100.0 + (x + width) * 10,
                        5499900.0 - y * 10};
        // Initializers in braces are evaluated from left to right, so `id` is already increased
        // where the raster is chosen: the tile with ID 0 gets the open dataset, the next one the
        // path.
        check(subcommands->Add(
            Variant(arguments({{"ID", id++},
                               {"Argument", Variant(arguments({{"Raster", id % 2 ? Variant(open) : source},
                                                               {"OutputURI", target},
                                                               {"Extent", envelope(tile)},
                                                               {"Width", width},
                                                               {"Height", height},
                                                               {"ComputeStatistics", true}}))}}))));
    });
    const auto batch =
        newCommand("GenerateRaster", 1, Variant(arguments({{"Subcommands", Variant(subcommands)}, {"Concurrency", 8}})),
                   classes::MultithreadedCommand);
    Variant result;
    ASSERT_EQ(batch.query<IRasterCommand2>()->Execute(result.out()), S_OK);
    const auto records = result.object<IVariantArray>();
    const auto total = create<IStatsHistogram>(classes::StatsHistogram);
    for (int32_t i = 0; i < id; ++i) {
        Variant record;
        check(records->get_Element(i, record.out()));
        const auto set = record.object<IPropertySet>();
        ASSERT_EQ(property(set.get(), "Status").as<int32_t>(), S_OK);
        const auto bands = objectsOf<IStatsHistogram>(property(set.get(), "Value").object<IArray>().get());
        ASSERT_EQ(bands.size(), 1u);
        check(total.query<IStatsHistogramImpl>()->Merge(bands[0].get()));
    }
    const std::vector<uint8_t> pixels = pixelsIn(target);
    EXPECT_EQ(pixels, pixelsIn(wanted));
}

// A worker keeps datasets open while the files are replaced. The same names may mean other files then, or come from
// other clients.
TEST_F(RasterCommands, KeepOpenOnlyWhatIsStillTheSame) {
    // Datasets are kept open as long as this lives.
    const auto commander = create<IRasterCommander>(classes::RasterCommander);
    const auto first = [&](const Variant& raster) {
        const auto dataset = openInput<IRasterDataset2>(Args(Variant(arguments({{"Raster", raster}}))), "Raster", true);
        Ref<IRaster> shown;
        check(dataset->CreateFullRaster(shown.out()));
        const OwnedPlane pixel(1, 1, PT_F64);
        pixelsOf(shown.get()).read({0, 0, 1, 1}, {&pixel.plane(), 1});
        return pixel.plane().as<double>().at(0, 0);
    };
    // The tests change the width along with the value, so a dataset kept open from the turn before
    // would be wrong in size as well.
    const auto write = [&](const std::string& file, int32_t width, double value) {
        RasterWriter writer(path(file), formatNamed("TIFF"), {.columns = width, .rows = 9, .type = PT_F32}, true);
        const OwnedPlane all(width, 9, PT_F32);
        all.plane().mask.setAll();
        fillPlane(all.plane(), value);
        writer.write(0, 0, {&all.plane(), 1});
        writer.finish();
    };
    const auto sum = [&](double added) {
        const auto terms = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
        check(terms->PutValue(Bstr("Raster"), Variant(path("north/a.tif"))));
        check(terms->PutValue(Bstr("Raster2"), Variant(added)));
        const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(dataset->Init(create<IUnknown>(classes::ArithmeticFunction).get(), terms.get()));
        Ref<IName> name;
        check(dataset.query<IDataset>()->get_FullName(name.out()));
        // Both sums get the same name although they add 5 and 7. A name alone therefore can't tell
        // whether a dataset kept open is the one meant.
        check(name->put_NameString(Bstr("/vsifunction/1")));
        return PackObject(name.get());
    };
    const std::filesystem::path before = std::filesystem::current_path();
    for (const char* folder : {"north", "south"}) std::filesystem::create_directory(path(folder));
    for (int32_t turn = 1; turn <= 3; ++turn) {
        // In turn 2 the northern file holds 20, the southern one 40, and the sums are 25 and 27.
        write("north/a.tif", 10 * turn, 10 * turn);
        write("south/a.tif", 10 * turn, 20 * turn);
        for (const char* folder : {"north", "south"}) {
            // "a.tif" is a relative path and means another file after each change of folder.
            std::filesystem::current_path(path(folder));
            EXPECT_EQ(first(Variant("a.tif")), (*folder == 'n' ? 10 : 20) * turn);
        }
        for (const double added : {5, 7}) EXPECT_EQ(first(sum(added)), 10 * turn + added);
    }
    // A host may keep a dataset of its own under a path.
    check(create<IMemoizer>(classes::RasterDatasetMemoizer)
              ->Store(Variant(path("own.tif")), openDataset(path("south/a.tif")).get()));
    // No file was written at own.tif. The value is that of south/a.tif after the third turn, 20 *
    // 3.
    EXPECT_EQ(first(Variant(path("own.tif"))), 60);
    // The current folder belongs to the whole process, so later tests need it back.
    std::filesystem::current_path(before);
}

// The file has six slices of "temp", by time and depth. Their first pixels tell which slices a
// tile was made of: the second has 20, the fourth 60 and the sixth 100.
TEST_F(RasterCommands, TilesAreOfTheSlicesThatAreAskedFor) {
    writeSea(path("sea.nc"));
    const auto grid = RasterSource::open(path("sea.nc"))->info()->grid();
    const auto tile = [&](const char* name, const std::vector<DimensionRange>& ranges, int32_t level = 0) {
        Variant result;
        check(run("GenerateRaster",
                  {{"Raster", path("sea.nc")},
                   {name, Variant(newDefinition(ranges))},
                   {"Extent", envelope(grid.extent(), 4326)},
                   {"Width", grid.columns},
                   {"Height", grid.rows},
                   {"LOD", level}},
                  &result));
        std::vector<float> corners;
        for (const Plane& plane : planesOf(result.object<IPixelBlock>().get()))
            corners.push_back(static_cast<const float*>(plane.pixels)[0]);
        return corners;
    };
    // The range from 10 to 100 takes in depth 50 but not depth 0, which leaves three of the six
    // slices.
    EXPECT_EQ(tile("SourceMdDef", {{"temp", "depth", {10}, {100}}}), (std::vector<float>{20, 60, 100}));
    EXPECT_EQ(tile("MdDef", {}).size(), 6u);
    EXPECT_EQ(tile("MdDef", {{"temp", "depth", {10}, {100}}}, 1).size(), 3u) << "of a pyramid level";

    // Writes one slice into an output that has several.
    std::filesystem::copy_file(path("sea.nc"), path("copy.nc"));
    const auto slice = [](double time, double depth) {
        return Variant(newDefinition({{"temp", "time", {time}, {time}}, {"temp", "depth", {depth}, {depth}}}));
    };
    const auto slices = slicesOfBands(*RasterSource::open(path("copy.nc")));
    ASSERT_TRUE(slices);
    // The dimension lists one value for each slice, so index 5 is the time of the sixth slice.
    const double first = slices->dimensions[0].values[0], last = slices->dimensions[0].values[5];
    // "SourceMdDef" chooses the slice to read and "MdDef" the one to write. The first time at
    // depth 50 is band 2 with 20; the last time at depth 0 is band 5. Afterwards band 5 has to
    // begin with 20, and the other bands have to be as they were.
    ASSERT_EQ(run("GenerateRaster", {{"Raster", path("sea.nc")},
                                     {"SourceMdDef", slice(first, 50)},
                                     {"MdDef", slice(last, 0)},
                                     {"OutputURI", path("copy.nc")},
                                     {"Extent", envelope(grid.extent(), 4326)},
                                     {"Width", grid.columns},
                                     {"Height", grid.rows}}),
              S_OK);
    for (int32_t band = 1; band <= 6; ++band) {
        const OwnedPlane corner(1, 1, PT_F32);
        RasterSource::open(path("copy.nc"))->read(band, {0, 0, 1, 1}, corner.plane());
        EXPECT_EQ(corner.plane().as<float>().at(0, 0), band == 5 ? 20 : (band - 1) * 20) << band;
    }

    // A plain raster may be written into a slice, too.
    const Box2 ground{500000, 5499940, 500080, 5500000};
    EXPECT_EQ(run("GenerateRaster", {{"Raster", ramp("plain.tif", 8, 6)},
                                     {"MdDef", slice(first, 0)},
                                     {"Extent", envelope(ground, 32633)},
                                     {"Width", 8},
                                     {"Height", 6}}),
              S_OK);
}

// Pyramid level 1 has cells of twice the size. Without its transform, an image is read in its own pixels.
TEST_F(RasterCommands, TilesAreOfALevelOrOfTheImageItself) {
    const std::string file = ramp("turned.tif", 8, 6);
    {
        // Cells with the sides (8, 6) and (6, -8) are still 10 units long, since 64 + 36 = 100,
        // but turned against the map. The file is closed at the end of this block, before a
        // command reads it.
        const auto source = RasterSource::open(file);
        source->setTransform({500000, 8, 6, 5500000, 6, -8});
    }
    const auto tile = [&](std::vector<std::pair<const char*, Variant>> more, const Box2& area, int32_t width) {
        const Ref<IPropertySet> all = arguments({{"Raster", more.empty() ? ramp("flat.tif", 8, 6) : file},
                                                 {"Extent", Variant(newEnvelope(area))},
                                                 {"Width", width},
                                                 {"Height", width * 3 / 4}});
        for (const auto& [name, value] : more) setProperty(all.get(), name, value);
        Variant result;
        check(create<IRasterCommander>(classes::RasterCommander)
                  ->Execute(Bstr("GenerateRaster"), Variant(all), result.out()));
        const auto bytes = planeOf(result.object<IPixelBlock>().get(), 0).as<uint8_t>();
        return std::vector<int>(bytes.pixels, bytes.pixels + bytes.size());
    };
    const std::vector<int> whole = tile({}, {500000, 5499940, 500080, 5500000}, 8);
    // In its own pixels the image has pixel centres at whole numbers and rows going down from 0 to
    // -5, so this extent takes in all 8 by 6 pixels. The turn no longer matters, and the result is
    // that of the plain raster.
    EXPECT_EQ(tile({{"xf", "DROP"}}, {-0.5, -5.5, 7.5, 0.5}, 8), whole);
    const std::vector<int> level =
        tile({{"Raster", path("flat.tif")}, {"LOD", 1}}, {500000, 5499940, 500080, 5500000}, 8);
    // Each cell has to equal the upper left one of its group of 2 by 2. Cell 11 is column 3 of row
    // 1: 11 / 16 * 16 is 0 and 11 % 8 / 2 * 2 is 2, so it is compared with cell 2.
    for (size_t i = 0; i < level.size(); ++i) EXPECT_EQ(level[i], level[i / 16 * 16 + i % 8 / 2 * 2]) << i;
}

// Adds the arguments that a generator's commands need besides the raster.
class WholeTile final : public Object<WholeTile, IArgumentBuilder> {
public:
    HRESULT Build(IPropertySet* argument) override {
        // This is exactly the ground of a.tif in the test below, 4 by 3 cells of 10 units. An
        // image that starts further right leaves a hole at the left.
        setProperty(argument, "Extent", Variant(newEnvelope({500000, 5499970, 500040, 5500000})));
        setProperty(argument, "Width", 4);
        setProperty(argument, "Height", 3);
        return S_OK;
    }
};

// The generator makes a command for each row of the catalog. Of the three images the first fills
// the tile from 1 on, the second begins one column further right, and the third is gone from the
// disk.
TEST_F(RasterCommands, RunOverTheImagesOfACatalog) {
    const auto city = create<IMosaicDatasetEdit>(classes::MosaicDataset);
    const std::vector<std::string> images{ramp("a.tif", 4, 3), ramp("b.tif", 4, 3, 500010), ramp("c.tif", 4, 3)};
    check(city->Create(Bstr(path("City.qmd")), newReference(SpatialReference::fromCode(32633)).get()));
    check(city->AddItems(newStringArray(images).get(), nullptr, nullptr, nullptr));
    // The file goes after it was added, so the catalog still has its row and the command for it
    // fails.
    std::filesystem::remove(images[2]);
    Ref<IFeatureClass> catalog;
    check(city.query<IMosaicDataset>()->get_Catalog(catalog.out()));
    int32_t field = -1;
    check(catalog.query<IRasterCatalog>()->get_RasterFieldIndex(&field));

    const auto entry = create<IArgumentBuilderEntry>(classes::ArgumentBuilderEntry);
    Bstr number;
    check(entry->Init(make<WholeTile>().get(), number.out()));
    for (const int32_t workers : {1, 3}) {
        Ref<ICursor> rows;
        // The commands read the cursor to its end, so each round needs a new one.
        check(catalog.query<ITable>()->Search(nullptr, rows.out()));
        const auto commands = create<ISimpleRasterCommands>(classes::SimpleRasterCommands);
        check(commands->Init(Bstr("GenerateRaster"), arguments({{"CustomArgumentBuilder", number.str()}}).get(), field,
                             rows.get()));
        std::string firsts;
        // The results have to come in the order of the rows even with three workers. `failuresToo`
        // also passes on the failed command, whose value holds no block.
        runCommands(commands.get(), {.workers = workers, .failuresToo = true}, [&](CommandResult& result) {
            const auto block = result.value.object<IPixelBlock>();
            if (!block) return void(firsts += "none ");
            const Plane plane = planeOf(block.get(), 0);
            firsts += plane.mask.isValid(0) ? std::to_string(plane.as<uint8_t>().pixels[0]) + " " : "hole ";
        });
        EXPECT_EQ(firsts, "1 hole none ");
    }
}

// A catalog and its images have statistics of their own. By default only the catalog's are
// computed, while pyramids are built on the images.
TEST_F(RasterCommands, CatalogsKeepTheirStatisticsAndTheirImagesPyramids) {
    const std::string catalog = path("City.qmd"), image = ramp("a.tif", 1100, 20), later = ramp("b.tif", 4, 3);
    const auto city = create<IMosaicDatasetEdit>(classes::MosaicDataset);
    check(city->Create(Bstr(catalog), newReference(SpatialReference::fromCode(32633)).get()));
    check(city->AddItems(newStringArray(std::vector{image}).get(), nullptr, nullptr, nullptr));
    const auto known = [&](const std::string& name) {  // the statistics that a newly opened dataset has
        Ref<IRasterBand> band;
        VARIANT_BOOL has = VARIANT_FALSE;
        check(openDataset(name).query<IRasterBandCollection>()->Item(0, band.out()));
        check(band->HasStatistics(&has));
        return has != VARIANT_FALSE;
    };
    ASSERT_EQ(run("CalculateStatistics", {{"Raster", catalog}}), S_OK);
    EXPECT_TRUE(known(catalog) && !known(image));
    ASSERT_EQ(run("CalculateStatistics", {{"Raster", catalog}, {"SkipMemberDatasets", false}}), S_OK);
    EXPECT_TRUE(known(catalog) && known(image));
    // A new image changes what the catalog shows, so its stored statistics have to go.
    check(city->AddItems(newStringArray(std::vector{later}).get(), nullptr, nullptr, nullptr));
    EXPECT_FALSE(known(catalog));

    ASSERT_EQ(run("BuildPyramids", {{"Raster", catalog}, {"Levels", 1}}), S_OK);
    // The image of 1100 columns gets pyramids, while the one of 4 by 3 pixels is passed over.
    EXPECT_TRUE(fileExists(image + ".ovr") && !fileExists(later + ".ovr"));
    ASSERT_EQ(run("DeletePyramids", {{"Raster", catalog}}), S_OK);
    EXPECT_FALSE(fileExists(image + ".ovr"));
}

// Colour correction needs the statistics that the catalog keeps for its images.
TEST_F(RasterCommands, CatalogsKnowTheStatisticsOfAllKindsOfImages) {
    const std::string file = ramp("a.tif", 40, 20);
    // The first call makes a file with room for two images, the second appends the other image to
    // it.
    for (const char* option : {"NUMI=2", "APPEND_SUBDATASET=YES"})
        ASSERT_EQ(shell("gdal_translate -of NITF -co " + std::string(option) + " " + file + " " + path("two.ntf")), 0);
    const auto arguments = create<IRasterFunctionArguments>(classes::GeometricFunctionArguments);
    check(arguments->PutValue(Bstr("Raster"), Variant(openDataset(ramp("b.tif", 30, 20)))));
    const auto computed = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(computed->Init(create<IUnknown>(classes::GeometricFunction).get(), arguments.get()));
    check(computed.query<IFunctionRasterFile>()->Save(Bstr(path("b.qfr")), nullptr));

    MosaicStore catalog = MosaicStore::create(path("City.qmd"), SpatialReference::fromCode(32633));
    const std::string packed = "/vsizip/" + path("c.zip/c.tif");  // no lock can lie beside it
    files::write(packed, files::read(file));
    // A plain file, one image in a file of several, a computed raster and a file inside an
    // archive: statistics have to reach the catalog for each of these.
    for (const std::string& image : {file, path("two.ntf/1"), path("b.qfr"), packed}) {
        SCOPED_TRACE(image);
        const auto added = catalog.add({image});
        ASSERT_EQ(added.ids.size(), 1u);
        const std::string item = path("City.qmd/Raster.OBJECTID=" + std::to_string(added.ids[0]));
        EXPECT_EQ(run("CalculateStatistics", {{"Raster", item}, {"SkipExisting", true}, {"Lock", "w3"}}), S_OK);
        ItemRecord known = catalog.item(added.ids[0]);
        known.loadNewerStatistics();
        EXPECT_TRUE(known.hasStatistics());
    }
    EXPECT_TRUE(RasterSource::open(file)->info()->bands[0].statistics) << "files keep their own";

    // The file of a function raster stays as it was when the pixels below it change.
    ASSERT_EQ(run("CalculateStatistics", {{"Raster", path("City.qmd")}}), S_OK);
    EXPECT_TRUE(catalog.statistics());
    // The scale maps 0 to 7 and 1 to 8, so b.tif gets other pixels while b.qfr itself is
    // untouched. Adding b.qfr again has to drop the catalog's statistics all the same.
    ASSERT_EQ(shell("gdal_translate -q -scale 0 1 7 8 " + file + " " + path("b.tif")), 0);
    catalog.add({path("b.qfr")});
    EXPECT_FALSE(catalog.statistics());
}

// A limit on the size of files stands in for a full disk. The target needs 700 * 500 = 350000
// bytes for its pixels but may grow to 100000 only, so writing has to fail somewhere, and the
// command has to tell.
TEST_F(RasterCommands, AFullDiskIsTheCommandsFailure) {
    const std::string source = ramp("source.tif", 700, 500), target = path("target.tif");
    // SPARSE_OK leaves out the empty blocks, so the file is still small when the limit is set.
    ASSERT_EQ(shell("gdal_create -co TILED=YES -co SPARSE_OK=YES -ot Byte -outsize 700 500 -a_srs EPSG:32633 "
                    "-a_ullr 500000 5500000 507000 5495000 " +
                    target),
              0);
    rlimit before{};
    ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &before), 0);
    // The hard limit stays as it is, or the old soft limit couldn't be restored without special
    // rights.
    const rlimit small{100000, before.rlim_max};
    // By default this signal ends the process. Ignored, it lets the write return an error instead.
    std::signal(SIGXFSZ, SIG_IGN);
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &small), 0);
    const HRESULT answer = run("GenerateRaster", {{"Raster", source},
                                                  {"OutputURI", target},
                                                  {"Extent", envelope({500000, 5495000, 507000, 5500000})},
                                                  {"Width", 700},
                                                  {"Height", 500}});
    ::setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, SIG_DFL);
    EXPECT_TRUE(failed(answer)) << answer;
}

// A target without a NoData value can't mark a hole in one band alone. The command has to fail, as
// writing any number there would turn the hole into a value.
TEST_F(RasterCommands, HolesOfOneBandNeverBecomeValues) {
    const auto make = [&](const char* name, std::optional<double> noData) {
        RasterWriter writer(path(name), formatNamed("TIFF"),
                            {.columns = 20,
                             .rows = 10,
                             .bands = 2,
                             .transform = {{500000, 10, 0, 5500000, 0, -10}},
                             .reference = SpatialReference::fromCode(32633),
                             .noData = noData});
        const Ref<IPixelBlock> block = newPixelBlock({2, 20, 10, PT_U8});
        for (const Plane& plane : planesOf(block.get())) {
            fillPlane(plane, 7);
            plane.mask.setAll();
        }
        // Pixel 5 is a hole in the second band, while the first band has a 7 there.
        if (noData) planeOf(block.get(), 1).mask.clear(5);
        writer.write(0, 0, planesOf(block.get()));
        writer.finish();
        return path(name);
    };
    const std::string source = make("source.tif", 255), target = make("target.tif", {});
    EXPECT_TRUE(failed(run("GenerateRaster", {{"Raster", source},
                                              {"OutputURI", target},
                                              {"Extent", envelope({500000, 5499900, 500200, 5500000})},
                                              {"Width", 20},
                                              {"Height", 10}})));
}

// The source covers columns 10 to 29 of the target's 40, so outside them the old pixels have to
// stay. Rule 6 blends and has a test of its own.
TEST_F(RasterCommands, MosaicMergesWithWhatIsThere) {
    const Box2 area{500000, 5499700, 500400, 5500000};
    const std::string target = ramp("target.tif", 40, 30);
    const std::vector<uint8_t> before = pixelsIn(target);
    const std::string source = ramp("source.tif", 20, 30, 500100, 5500000);  // columns 10 to 29 of the target
    const std::vector<uint8_t> fresh = pixelsIn(source);
    // Elevation models tell where their heights begin, and few targets do. Their cells lie in the same map.
    const SpatialReference withHeights = SpatialReference::fromCode(32633, SpatialReference::ellipsoidalHeights);
    const Variant extent(newEnvelope(area, newReference(withHeights).get()));
    for (const int32_t rule : {1, 2, 3, 4, 5, 7}) {
        // Each rule starts from the unchanged ramp, since the command writes into the target.
        std::filesystem::remove(target);
        ramp("target.tif", 40, 30);
        ASSERT_EQ(run("Mosaic", {{"Raster", source},
                                 {"OutputURI", target},
                                 {"Extent", extent},
                                 {"Width", 40},
                                 {"Height", 30},
                                 {"MosaicOperator", rule}}),
                  S_OK);
        const std::vector<uint8_t> after = pixelsIn(target);
        for (int32_t i = 0; i < 40 * 30; ++i) {
            const int32_t x = i % 40, old = before[static_cast<size_t>(i)];
            int32_t expected = old;
            if (x >= 10 && x < 30) {
                const int32_t value = fresh[static_cast<size_t>(i / 40 * 20 + x - 10)];
                // The index is the rule. In column 12 of row 0 the target has 13 and the source 3,
                // so the rules 1 to 5 give 3, 13, 3, 13 and 8, and rule 7 gives 16. Entries 0 and
                // 6 aren't used.
                const int32_t cases[] = {0,
                                         value,
                                         old,
                                         std::min(value, old),
                                         std::max(value, old),
                                         (value + old + 1) / 2,
                                         0,
                                         std::min(value + old, 255)};
                expected = cases[rule];
            }
            // The mean may be rounded either way, hence the tolerance of 1.
            ASSERT_NEAR(after[static_cast<size_t>(i)], expected, rule == 5 ? 1 : 0) << rule << " at " << i;
        }
    }
    // As a block, the result has the requested cells, and the target isn't changed.
    const std::vector<uint8_t> merged = pixelsIn(target);
    Variant block;
    ASSERT_EQ(run("Mosaic",
                  {{"Raster", source},
                   {"OutputURI", target},
                   {"Extent", envelope({500050, 5499800, 500250, 5500000})},
                   {"Width", 10},
                   {"Height", 10},
                   {"AsPixelBlock", 1}},
                  &block),
              S_OK);
    const Plane tile = planeOf(block.object<IPixelBlock>().get(), 0);
    // The block's cells are 20 units wide, twice those of the rasters. Cell (1, 2) has its centre
    // at x = 500080 and y = 5499950, which is column 8 and row 5 of the target.
    ASSERT_EQ(tile.size(), 100u);
    // A pixel of the target: the new tile begins with column 10.
    EXPECT_EQ(tile.as<uint8_t>().at(1, 2), merged[5 * 40 + 8]);
    // Cell (6, 2) has its centre at x = 500180, column 8 of the source. The value is 8 + 35 + 1 =
    // 44, and not the 98 that rule 7 left in the target.
    EXPECT_EQ(tile.as<uint8_t>().at(6, 2), fresh[5 * 20 + 8]);
    EXPECT_EQ(pixelsIn(target), merged);
    EXPECT_EQ(run("Mosaic", {{"Raster", source},
                             {"OutputURI", target},
                             {"Extent", envelope({0, 0, 400, 300})},
                             {"Width", 40},
                             {"Height", 30}}),
              S_FALSE);
}

// The target has 100 in columns 0 to 24 and the source 200 in columns 10 to 29. The blend runs
// over the last ten columns of the old data: 110 in column 15, 150 in column 19, 200 in column 24.
TEST_F(RasterCommands, MosaicBlendsAlongTheSeamOfWhatIsThere) {
    const std::string target = ramp("target.tif", 40, 1), source = ramp("source.tif", 20, 1, 500100);
    const auto fill = [](const std::string& name, int32_t width, uint8_t value, int32_t valid) {
        const auto file = RasterSource::open(name);
        file->setNoData(1, 0);
        const OwnedPlane row(width, 1, PT_U8);
        std::fill_n(static_cast<uint8_t*>(row.plane().pixels), width, value);
        row.plane().mask.fill(0, static_cast<size_t>(width), false);
        row.plane().mask.fill(0, static_cast<size_t>(valid), true);
        file->write(1, 0, 0, row.plane());
        file->flush();
    };
    fill(target, 40, 100, 25);  // columns 0 to 24
    fill(source, 20, 200, 20);  // columns 10 to 29
    ASSERT_EQ(run("Mosaic", {{"Raster", source},
                             {"OutputURI", target},
                             {"Extent", envelope({500000, 5499990, 500400, 5500000})},
                             {"Width", 40},
                             {"Height", 1},
                             {"MosaicOperator", 6}}),
              S_OK);
    const std::vector<uint8_t> after = pixelsIn(target);
    for (int32_t x = 0; x < 40; ++x) {
        const int32_t expected = x < 15 ? 100 : x < 25 ? 200 - (24 - x) * 10 : x < 30 ? 200 : 0;
        EXPECT_NEAR(after[static_cast<size_t>(x)], expected, 1) << x;  // fractions are cut off
    }
}

// Workers keep what others have written in the meantime, also where they may write only to the raster and not to its
// folder.
TEST_F(RasterCommands, ManyFillTheirPartsOfOneRasterAtOnce) {
    constexpr int32_t count = 8, width = 100, height = 500;
    const std::string target = ramp("target.tif", count * width, height);
    std::vector<std::string> sources;
    for (int32_t i = 0; i < count; ++i)
        sources.push_back(ramp("source" + std::to_string(i) + ".tif", width, height, 500000 + 10 * width * i));
    std::filesystem::permissions(target, std::filesystem::perms{0666});
    // Files can be changed but not created here, so no lock file can be made beside the target.
    std::filesystem::permissions(path(""), std::filesystem::perms{0555});
    const uid_t user = ::geteuid();
    ASSERT_EQ(::seteuid(user == 0 ? 65534 : user), 0);  // root has access to everything
    {
        // The latch holds the threads until all eight are there, so that their writes are likely
        // to overlap. The threads are joined at the end of this block, before the user is changed
        // back.
        std::latch start(count);
        std::vector<std::jthread> threads;
        for (const std::string& source : sources)
            threads.emplace_back([&] {
                start.arrive_and_wait();
                // Each command covers the whole target with a source that fills an eighth of it.
                // "NOFILL=1" has to keep it from writing holes over the parts of the others.
                EXPECT_EQ(run("GenerateRaster", {{"Raster", source},
                                                 {"OutputURI", target},
                                                 {"Extent", envelope({500000, 5495000, 508000, 5500000})},
                                                 {"Width", count * width},
                                                 {"Height", height},
                                                 {"Options", "NOFILL=1"}}),
                          S_OK);
            });
    }
    // The owner has to be back first, since the other user may not change the folder's
    // permissions. The folder needs them again so that its files can be removed.
    ASSERT_EQ(::seteuid(user), 0);
    std::filesystem::permissions(path(""), std::filesystem::perms::all);
    const std::vector<uint8_t> all = pixelsIn(target), one = pixelsIn(sources[0]);
    // The sources are equal, so every 100 columns repeat the first one. Pixel 1905 is column 305
    // of row 2 and is compared with 2 * 100 + 5 = 205.
    for (size_t i = 0; i < all.size(); ++i) ASSERT_EQ(all[i], one[i / (count * width) * width + i % width]) << i;
}

// 4000000001 fits 32 unsigned bits but not 32 signed ones, and a 32-bit float would round it to
// 4000000000. It has to come through the split unchanged.
TEST_F(RasterCommands, SplitsByAPolygonAndKeepsLargeNumbers) {
    const std::string source = ramp("source.tif", 100, 80, 0, 800, 10, PT_U32);
    {
        const Ref<IPixelBlock> one = newPixelBlock({1, 1, 1, PT_F64});
        *static_cast<double*>(planeOf(one.get(), 0).pixels) = 4000000001;
        const auto file = RasterSource::open(source);
        // Column 50, row 40 has its centre at (505, 395), inside the triangle used below.
        file->write(1, 50, 40, planeOf(one.get(), 0));
        file->flush();
    }
    std::ofstream(path("cut.json"))
        << R"({"type":"Feature","properties":{},"crs":{"type":"name","properties":{"name":"EPSG:32633"}},"geometry":)"
        << R"({"type":"Polygon","coordinates":[[[123,87],[777,95],[610,723],[123,87]]]}})";
    // gdalwarp cuts with the same triangle and widens the result to whole cells: 120 to 780 by 80
    // to 730, thus 66 by 65.
    ASSERT_EQ(shell("gdalwarp -cutline " + path("cut.json") +
                    " -crop_to_cutline -tap -tr 10 10 -ot Float64 -dstnodata -1 " + source + " " + path("wanted.tif")),
              0);
    Variant result;
    Shape triangle{.kind = ShapeKind::polygon};
    triangle.addPart(std::array<Coord, 3>{{{123, 87}, {777, 95}, {610, 723}}});
    ASSERT_EQ(run("SplitRaster",
                  {{"Raster", source},
                   {"OutputWorkspace", path("")},
                   {"BaseName", "tile"},
                   {"Counter", 7},
                   {"TileName", "a"},
                   {"Format", "TIFF"},
                   {"Extension", "tif"},
                   {"Extent", envelope({0, 0, 1000, 800})},
                   {"Width", 100},
                   {"Height", 80},
                   {"NoData", "-1"},
                   {"ClippingGeometry",
                    Variant(newGeometry(triangle, newReference(SpatialReference::fromCode(32633)).get()))}},
                  &result),
              S_OK);
    // The name is made of the base name, the counter, an underscore, the tile's name and the
    // extension.
    const auto ours = RasterSource::open(path("tile7_a.tif")), theirs = RasterSource::open(path("wanted.tif"));
    ASSERT_EQ(ours->info()->grid(), theirs->info()->grid());
    const int32_t width = ours->info()->columns, height = ours->info()->rows;
    const Ref<IPixelBlock> a = newPixelBlock({1, width, height, PT_F64}), b = newPixelBlock({1, width, height, PT_F64});
    const CellArea all{0, 0, static_cast<double>(width), static_cast<double>(height)};
    ours->read(1, all, planeOf(a.get(), 0));
    theirs->read(1, all, planeOf(b.get(), 0));
    const auto x = planeOf(a.get(), 0).as<double>(), y = planeOf(b.get(), 0).as<double>();
    double most = 0;
    for (size_t i = 0; i < x.size(); ++i) {
        ASSERT_EQ(x.mask.isValid(i), y.mask.isValid(i)) << i;
        if (!x.mask.isValid(i)) continue;
        ASSERT_EQ(x.pixels[i], y.pixels[i]) << i;
        most = std::max(most, x.pixels[i]);
    }
    EXPECT_EQ(most, 4000000001);

    // Without a NoData value the tile gets a mask. A NoData value out of range widens the pixel type no more than
    // necessary.
    const std::string bytes = ramp("bytes.tif", 100, 80, 0, 800);
    for (const bool told : {false, true}) {
        ASSERT_EQ(run("SplitRaster", {{"Raster", bytes},
                                      {"OutputWorkspace", path("")},
                                      {"BaseName", told ? "told" : "masked"},
                                      {"Format", "TIFF"},
                                      {"Extension", told ? "tif" : ""},  // the format has a default extension
                                      {"Extent", envelope({0, 0, 1000, 800})},
                                      {"Width", 100},
                                      {"Height", 80},
                                      {"NoData", told ? "-1" : ""},
                                      // The geometry is in the raster's spatial reference.
                                      {"ClippingGeometry", Variant(newGeometry(triangle, nullptr))}}),
                  S_OK);
        const auto tile = RasterSource::open(path(told ? "told0.tif" : "masked0.tif"));
        // -1 is outside 0 to 255 and turns the tile into 32-bit floats; a mask leaves it at 8
        // bits.
        EXPECT_EQ(tile->info()->bands[0].type, told ? PT_F32 : PT_U8);
        // This reads into the block that y looks at. x still has the first tile, whose holes are
        // those of the triangle.
        tile->read(1, all, planeOf(b.get(), 0));
        for (size_t i = 0; i < x.size(); ++i) ASSERT_EQ(x.mask.isValid(i), y.mask.isValid(i)) << told << " " << i;
    }
    ASSERT_EQ(run("SplitRaster", {{"Raster", bytes},
                                  {"OutputWorkspace", path("")},
                                  {"BaseName", "there"},
                                  {"Extent", envelope({0, 0, 1000, 800})},
                                  {"Width", 100},
                                  {"Height", 80},
                                  {"SpatialReference", Variant(newReference(SpatialReference::fromCode(4326)))}}),
              S_OK);
    EXPECT_TRUE(RasterSource::open(path("there0.tif"))->info()->reference.isGeographic());
    // The cells are 20 units wide, so cell (2, 2) has its centre where the pixels of columns and
    // rows 4 and 5 meet. They are 33, 34, 40 and 41; nearest takes 41, and bilinear the mean, 148
    // / 4 = 37.
    for (const auto& [method, value] : {std::pair(ResampleNearest, 41), {ResampleBilinear, 37}}) {
        ASSERT_EQ(run("SplitRaster", {{"Raster", bytes},
                                      {"OutputWorkspace", path("")},
                                      {"BaseName", "coarse"},
                                      {"Counter", static_cast<int32_t>(method)},
                                      {"Extent", envelope({0, 0, 1000, 800})},
                                      {"Width", 50},
                                      {"Height", 40},
                                      {"ResamplingType", static_cast<int32_t>(method)}}),
                  S_OK);
        const OwnedPlane cell(1, 1, PT_U8);
        RasterSource::open(path("coarse" + std::to_string(method) + ".tif"))->read(1, {2, 2, 1, 1}, cell.plane());
        EXPECT_EQ(cell.plane().as<uint8_t>().at(0, 0), value);
    }
    // A base name must not lead out of the workspace.
    EXPECT_EQ(run("SplitRaster", {{"Raster", source},
                                  {"OutputWorkspace", path("")},
                                  {"BaseName", "../out"},
                                  {"Extension", "tif"},
                                  {"Extent", envelope({0, 0, 1000, 800})},
                                  {"Width", 100},
                                  {"Height", 80}}),
              E_INVALIDARG);
}

}  // namespace
}  // namespace vexa
