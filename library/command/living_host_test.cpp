// A long-running host, while all files that it shows are replaced by itself and by others, in two folders with the same
// names. It must get the present contents or an error, never the old contents.
#include <vexa/commands.h>
#include <vexa/function_raster.h>
#include <vexa/job_listeners.h>
#include <vexa/raster_dataset.h>

#include "command/new_command.h"
#include "command/open_input.h"
#include "platform/core/containers.h"
#include "platform/core/test_process.h"
#include "platform/core/test_service.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/table.h"

#include <thread>

namespace vexa {
namespace {

// The test tells the folders apart by their first letter, so these must keep different ones, and
// the first must begin with "n".
constexpr const char* folders[] = {"north", "south"};

class LivingHostTest : public TestFolder {
protected:
    // Replaces all files with these names. Rasters get the value `value`, tables as many columns and rows.
    static void makeAnew(const std::string& folder, int32_t value) {
        // The value is both the width and the content of each cell: 12 gives 12 columns and 9 rows
        // full of 12. So a stale size and stale pixels can both be noticed. The test opens a.tif
        // by name, while image.tif is also the mosaic's only item.
        for (const char* name : {"a.tif", "image.tif"}) {
            const auto reference = SpatialReference::fromCode(32633);
            RasterWriter writer(folder + name, formatNamed("TIFF"),
                                {.columns = value,
                                 .rows = 9,
                                 .type = PT_F32,
                                 .transform = std::array<double, 6>{500000, 10, 0, 5000000, 0, -10},
                                 .reference = reference},
                                true);
            const OwnedPlane all(value, 9, PT_F32);
            all.plane().mask.setAll();
            fillPlane(all.plane(), value);
            writer.write(0, 0, {&all.plane(), 1});
            writer.finish();
        }
        // The mosaic and the database are deleted first, so that new files take their places
        // instead of the old ones being changed.
        std::filesystem::remove(folder + "City.qmd");
        MosaicStore::create(folder + "City.qmd", SpatialReference::fromCode(32633)).add({folder + "image.tif"});
        std::filesystem::remove(folder + "rows.gpkg");
        Table rows = Database::open(folder + "rows.gpkg", Database::create).createTable("Rows", {.fields = {{"Name"}}});
        // The number of rows is the value again, so counting them shows which making of the table
        // is being read.
        for (int32_t i = 0; i < value; ++i) rows.insert({.values = {std::string("x")}, .shape = {}});
    }
    // Reads only the cell at the upper left, which is enough because makeAnew fills all cells with
    // the same value.
    static double valueIn(const Ref<IUnknown>& raster) {
        const OwnedPlane pixel(1, 1, PT_F64);
        pixelsOf(raster.get()).read({0, 0, 1, 1}, {&pixel.plane(), 1});
        return pixel.plane().as<double>().at(0, 0);
    }
    static Ref<IUnknown> rasterOf(const Ref<IRasterDataset>& dataset) {
        Ref<IRaster> raster;
        check(dataset->CreateDefaultRaster(raster.out()));
        return raster;
    }
    // A function raster with the raster's values plus 1.
    static Ref<IRasterDataset> sumOver(const std::string& raster) {
        // The raster is handed over as a name, not as an open object. A relative name therefore
        // depends on the current folder, which the test sets before it calls this.
        const auto terms = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
        check(terms->PutValue(Bstr("Raster"), Variant(raster)));
        check(terms->PutValue(Bstr("Raster2"), Variant(1)));
        const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(dataset->Init(create<IUnknown>(classes::ArithmeticFunction).get(), terms.get()));
        return dataset.query<IRasterDataset>();
    }
};

}  // namespace

// Not a test of its own: the prefix keeps it out of normal runs, and ShowsWhatIsThereNow starts it
// in a second process to replace the files from outside. Without both variables it does nothing.
TEST_F(LivingHostTest, DISABLED_AnotherProcess) {
    const char *value = std::getenv("VEXA_VALUE"), *folder = std::getenv("VEXA_VALUE_FOLDER");
    if (value && folder) makeAnew(folder, std::atoi(value));
}

// Each round replaces the files in both folders, then reads them through objects kept from the
// round before and through newly opened ones. Kept objects may fail or show the new value; new
// ones must show the new value.
TEST_F(LivingHostTest, ShowsWhatIsThereNow) {
    // Datasets are kept open as long as this lives.
    const auto commander = create<IRasterCommander>(classes::RasterCommander);
    const std::filesystem::path before = std::filesystem::current_path();
    // Reads the file anew for each request, so the service itself never hands out old contents. A
    // name without a regular file gives no answer.
    TestService service([&](const std::string& name, const std::string&) -> std::optional<std::string> {
        const std::string file = path("") + name;
        return std::filesystem::is_regular_file(file) ? std::optional(files::read(file)) : std::nullopt;
    });
    // What stays open for one folder from one round to the next. The workspace is opened once and
    // used in all later rounds, the rasters and the table are exchanged in each.
    struct Layer {
        std::string folder;
        Ref<IRasterWorkspace> workspace;
        std::vector<std::pair<std::string, Ref<IUnknown>>> shown;  // kept open as long as possible
        std::optional<Table> rows;
    };
    std::vector<Layer> layers;
    // Four rounds: the files are made here for 10 and 12 and by another process for 11 and 13. The
    // south gets 20 more, so its values 30 to 33 can't be mistaken for those of the north, even
    // with 1 added by the sum.
    for (int32_t value = 10; value < 14; ++value) {
        const bool byOthers = value % 2;
        // A new tag in each round lets a client that kept the address's contents notice that they
        // have changed.
        service.headers = "ETag: \"" + std::to_string(value) + "\"\r\n";
        for (const char* folder : folders) {
            const std::string place = path(folder) + "/";
            std::filesystem::create_directory(place);
            const int32_t own = *folder == 'n' ? value : value + 20;
            if (!byOthers) makeAnew(place, own);
            else
                ASSERT_EQ(
                    runInAnotherProcess("LivingHostTest.DISABLED_AnotherProcess",
                                        "VEXA_VALUE=" + std::to_string(own) + " VEXA_VALUE_FOLDER='" + place + "'"),
                    0);
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(2100));  // servers are asked again after this time
        // A second loop, so that both folders have been replaced before either is read.
        for (const char* folder : folders) {
            SCOPED_TRACE(std::string(folder) + (byOthers ? ", made anew by another process" : ", made anew here"));
            const std::string place = path(folder) + "/";
            const int32_t own = *folder == 'n' ? value : value + 20;
            // From here "a.tif" means this folder's file. The same relative name meant the other
            // folder's file a moment ago, so anything remembered by the bare name would give the
            // wrong value.
            std::filesystem::current_path(place);

            // Looked up anew for each folder, because adding a layer can move the others in the
            // vector and leave older pointers dangling.
            Layer* layer = nullptr;
            for (Layer& one : layers)
                if (one.folder == folder) layer = &one;
            // Rasters from the round before. In the first round there is no layer yet and the loop
            // runs over an empty list. A Failure is accepted here, an old value is not.
            for (const auto& [name, raster] : layer ? layer->shown : decltype(Layer::shown)()) try {
                    EXPECT_EQ(valueIn(raster), name == "sum" ? own + 1 : own) << name;
                } catch (const Failure&) {}  // the file was deleted, and the error says so
            if (!layer) {
                Ref<IWorkspace> opened;
                check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)
                          ->OpenFromFile(Bstr(place), 0, opened.out()));
                layer = &layers.emplace_back(Layer{folder, opened.query<IRasterWorkspace>(), {}, {}});
            }

            // The rasters are opened again, by each kind of name.
            Ref<IRasterDataset> file;
            check(layer->workspace->OpenRasterDataset(Bstr("a.tif"), file.out()));
            const auto opened = [](const std::string& name) {
                const auto dataset = create<IRasterDataset>(datasetClass(name));
                check(dataset->OpenFromFile(Bstr(name)));
                return dataset;
            };
            // The new rasters are all opened before the assignment releases those of the last
            // round, so old and new ones are open side by side for a while.
            layer->shown = {{"file", Ref<IUnknown>(rasterOf(file))},
                            {"sum", rasterOf(sumOver("a.tif"))},
                            {"mosaic", rasterOf(opened(place + "City.qmd"))},
                            {"address", rasterOf(opened(service.url + "/" + folder + "/a.tif"))}};
            // No Failure is caught now: what has just been opened must be readable and up to date.
            for (const auto& [name, raster] : layer->shown)
                EXPECT_EQ(valueIn(raster), name == "sum" ? own + 1 : own) << name;

            // The same rasters opened by commands, which keep datasets open.
            for (const char* name : {"a.tif", "City.qmd"}) {
                const auto arguments = newPropertySet();
                setProperty(arguments.get(), "Raster", name);
                const auto dataset = openInput<IRasterDataset>(Args(Variant(arguments)), "Raster", true);
                EXPECT_EQ(valueIn(rasterOf(dataset)), own) << name;
            }
            const auto arguments = newPropertySet();
            setProperty(arguments.get(), "Raster", "a.tif");
            // The commander has lived since before the first round. As all cells are equal, the
            // mean must be exactly the value; a mean from an earlier round would differ.
            Variant result;
            check(commander->Execute(Bstr("CalculateStatistics"), Variant(arguments), result.out()));
            const auto statistics = RasterSource::open(place + "a.tif")->info()->bands.at(0).statistics;
            ASSERT_TRUE(statistics);
            EXPECT_EQ(statistics->mean, own);

            // The same rasters in lists of datasets.
            Ref<IEnumDataset> all;
            check(layer->workspace.query<IWorkspace>()->get_Datasets(DatasetRaster, all.out()));
            int32_t found = 0;
            // The width stands for the value here. At least two datasets are expected, because
            // makeAnew writes a.tif and image.tif into each folder.
            for (Ref<IDataset> one; all->Next(one.out()) == S_OK; one = nullptr) {
                Ref<IRaster> raster;
                int32_t width = 0;
                check(one.query<IRasterDataset>()->CreateDefaultRaster(raster.out()));
                check(raster.query<IRasterProps>()->get_Width(&width));
                EXPECT_EQ(width, own);
                ++found;
            }
            EXPECT_GE(found, 2);
            // The table from the last round may fail after its file was deleted, but if it still
            // counts, it must count the new rows. It is then exchanged for a newly opened one.
            if (layer->rows) try {
                    EXPECT_EQ(layer->rows->count(), own);
                } catch (const Failure&) {}
            layer->rows = Database::open(place + "rows.gpkg", Database::read).table("Rows");
            EXPECT_EQ(layer->rows->count(), own);
        }
    }
    std::filesystem::current_path(before);
}

// The listener is also heard by reads that its thread starts.
TEST_F(LivingHostTest, StopsReadingWhenItIsTold) {
    // Each read takes 50 milliseconds and leaves the planes as they are, since only the time
    // matters here.
    class Slow final : public PixelSource {
        Origin originOf(int32_t) const override { return {}; }
        std::shared_ptr<const SourceShape> shape() const override { return shape_; }
        void readInside(int32_t, const CellArea&, std::span<const Plane>, Resampling) const override {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        const std::shared_ptr<const SourceShape> shape_ = std::make_shared<SourceShape>(SourceShape{
            {500000, 5000000, 10, 10, 3000, 3000}, SpatialReference::fromCode(32633), {{PT_U8, std::nullopt}}});
    };
    const std::shared_ptr<const PixelSource> slow = std::make_shared<Slow>();
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    check(dataset->OpenFromFile(Bstr(nameOf(slow))));
    const Ref<IRaster> raster = rasterOf(dataset).query<IRaster>();
    // Another reference than the source's 32633, so reading involves projecting and not just
    // copying cells.
    check(raster.query<IRasterProps>()->put_SpatialReference(newReference(SpatialReference::fromCode(3857)).get()));
    // Made on the thread that reads below, and kept until the end of the test, since it stops
    // listening with its last release.
    const auto listener = create<ICancelListener>(classes::CancelListener);
    const auto cancel = create<ITrackCancel>(classes::TrackCancel);
    check(listener->putref_TrackCancel(cancel.get()));
    Ref<IPixelBlock> block;
    check(raster->CreatePixelBlock(newPnt(3000, 3000).get(), block.out()));
    std::chrono::steady_clock::time_point stopped;
    std::jthread other([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        // Noted before Cancel, so the time measured below includes the call itself. The main
        // thread reads it only after the join, so the two threads never use it at once.
        stopped = std::chrono::steady_clock::now();
        check(cancel->Cancel());
    });
    EXPECT_EQ(raster->Read(newPnt(0, 0).get(), block.get()), E_CANCELLED);
    other.join();
    EXPECT_LT(std::chrono::steady_clock::now() - stopped, std::chrono::seconds(3));
    // After a Reset the same raster and listener must work again, so a cancel may not stick to
    // them. A smaller block is enough to show this.
    check(cancel->Reset());
    check(raster->CreatePixelBlock(newPnt(100, 100).get(), block.out()));
    EXPECT_EQ(raster->Read(newPnt(0, 0).get(), block.get()), S_OK);
}

}  // namespace vexa
