// Tests what outside programs are told and what is left when they fail, and the depths and shapes that come onto the
// map.
#include <vexa/environment.h>
#include <vexa/image_registration.h>
#include <vexa/mosaic_raster.h>
#include <vexa/stores.h>

#include "platform/com/object.h"
#include "platform/core/file.h"
#include "platform/core/json.h"
#include "platform/core/path.h"
#include "platform/geometry/shape_json.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/test_store.h"
#include "registration/base/catalog_images.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_photos.h"
#include "registration/surfaces/natural_colors.h"
#include "registration/surfaces/operations.h"
#include "registration/surfaces/reconstruction_engine.h"

#include <nlohmann/json.hpp>

#include <cstdlib>
#include <thread>

namespace vexa {
namespace {

// Lets shell scripts play the outside programs and checks the tasks and files that the commands
// hand to them. SetUp makes a catalog of three photos and puts the test's "bin" folder at the
// front of PATH; a test then writes a script there, starts the command with run and reads with
// told what the script has kept. Each script overwrites the notes of the one before, so they must
// be read before the next run. The later tests drive whole stages, the engine, depth maps and
// shapes through their own functions.
class ToolsTest : public TestFolder {
protected:
    void SetUp() override {
        TestFolder::SetUp();
        city_ = writeTestCatalog(path(""), 3);
        const char* const old = std::getenv("PATH");
        // The test's folder comes first, so its scripts win over programs of the same name on the
        // machine. The old value stays behind it, as the scripts need cp, sed and the like.
        setenv("PATH", (path("bin") + ":" + (old ? old : "")).c_str(), 1);
        makeFolders(path("bin"));
        makeFolders(path(folder));
    }
    // Writes a program that notes its arguments and keeps its task.
    void tool(const std::string& name, int code = 0) const {
        // The script writes one argument to a line, copies the task before the command removes it,
        // and lists the folder in which the task lies. It makes no product, so its exit code alone
        // decides about success.
        replaceFile(path("bin/" + name),
                    "#!/bin/sh\nprintf '%s\\n' \"$@\" > '" + path("arguments") + "'\ncp \"$1\" '" + path("told") +
                        "'\nls \"$(dirname \"$1\")\" > '" + path("beside") + "'\nexit " + std::to_string(code) + "\n",
                    0755);
    }
    // Runs a command. Returns its error, or an empty text after a success.
    static std::string run(const char* name, const Ref<IPropertySet>& arguments) {
        Variant result;
        try {
            // The command is started by its name through the commander, so its registration and
            // the reading of its arguments are tested as well.
            check(create<IRasterCommander>(classes::RasterCommander)
                      ->Execute(Bstr(name), Variant(arguments), result.out()));
            return "";
        } catch (const Failure& failure) {
            // The words in front keep an error without a text apart from a success.
            return "failed: " + failure.text();
        }
    }
    Json told() const { return parseJson(readFile(path("told"))); }
    // Blanks and quotes in the name show whether paths reach the programs without passing through
    // a shell.
    std::string product(const char* ending) const { return path(folder) + "/a 'tile'" + ending; }
    // `place` is the argument for the product, which differs between commands: "Las", "Path" or
    // "i3s".
    Ref<IPropertySet> basics(const char* place, const std::string& output) const {
        const auto set = newPropertySet();
        setProperty(set.get(), place, output);
        setProperty(set.get(), "GSD", 0.5);
        setProperty(set.get(), "Extent", Variant(newEnvelope({1, 2, 30, 40}, newReference(testMap()).get())));
        // Four cases in one text: a plain option, one with an underscore that mustn't be told, a
        // path that mustn't replace the product's, and a quote that JSON has to escape.
        setProperty(set.get(), "Options", "level=3;_own=1;path=elsewhere;note=a\"b");
        return set;
    }
    void addImages(const Ref<IPropertySet>& set) const {
        const auto names = newArray();
        for (const CatalogImage& image : CatalogImages(city_.get())) check(names->Add(image.datasetName().get()));
        // The ids are out of order on purpose. Frame 2 has 9 and frame 3 has 8, so a mix-up of ids
        // and positions would show.
        setProperty(set.get(), "Images", Variant(names));
        setProperty(set.get(), "ImageIDs", Variant(newLongArray(std::array{7, 9, 8})));
    }
    // Letters beyond ASCII, quotes and something that a shell would expand.
    static constexpr auto folder = "Größe \"1\" $(x)";
    Ref<IMosaicDataset> city_;
};

TEST_F(ToolsTest, ProgramsAreToldWhatToDo) {
    // Without the program nothing is left but the error, which names it.
    const auto clouds = basics("Las", product(".las"));
    setProperty(clouds.get(), "LasFiles", Variant(newStringArray(std::vector<std::string>{"x y.las", "ü.las"})));
    // There is no script yet, so the start itself fails. The task was written before that and must
    // be gone again.
    EXPECT_NE(run("FuseDSM", clouds).find("Failed to execute FuseDSM."), std::string::npos);
    EXPECT_TRUE(std::filesystem::is_empty(path(folder)));

    tool("FuseDSM");
    ASSERT_EQ(run("FuseDSM", clouds), "");
    Json json = told();
    // The option "path=elsewhere" is in the same arguments, but the product's path has to win.
    EXPECT_EQ(json["path"], product(".las"));
    EXPECT_EQ(json["lasFiles"], Json::parse(R"(["x y.las", "ü.las"])"));
    EXPECT_EQ(json["note"], "a\"b");
    EXPECT_EQ(json["maxx"], 30);
    EXPECT_FALSE(json.contains("_own"));
    const std::string arguments = readFile(path("arguments"));
    // Two lines are two arguments: the task and the answer. An argument that was split at a blank
    // would add a line.
    EXPECT_EQ(std::ranges::count(arguments, '\n'), 2);
    EXPECT_TRUE(arguments.starts_with(path(folder) + "/"));
    EXPECT_TRUE(std::filesystem::is_empty(path(folder)));

    {
        // Takes the very lock that the command builds from the product's name, so the script
        // mustn't be started.
        const FileLock other(path(folder) + "/.a 'tile'.las.working", FileLock::claimed);
        EXPECT_NE(run("FuseDSM", clouds), "") << "another program writes the same file";
    }

    // What a program writes to its error output has to become the reason in the message.
    replaceFile(path("bin/FilterDSM"), "#!/bin/sh\necho 'The disk is full.' >&2\nexit 1\n", 0755);
    EXPECT_NE(run("FilterDSM", clouds).find("Failed to execute FilterDSM. The disk is full."), std::string::npos);
    // Fails by its exit code, without a word. The task is kept before that and can still be read.
    tool("FilterDSM", 3);
    EXPECT_NE(run("FilterDSM", clouds), "");
    json = told();
    // The default, since no ObjectSize is given.
    EXPECT_EQ(json["objectSize"], 50);
    EXPECT_EQ(json["pcs"]["code"], 32633);
    EXPECT_TRUE(std::filesystem::is_empty(path(folder)));

    tool("TextureDSM");
    // For this command "i3s" is the place of the product. The "Las" from before stays in the set
    // and plays no part.
    setProperty(clouds.get(), "i3s", product(".i3s"));
    addImages(clouds);
    ASSERT_EQ(run("TextureDSM", clouds), "");
    json = told();
    EXPECT_EQ(json["imageCount"], 3);
    // The id 9 belongs to the second photo, and its entry stands under the id and not under the
    // position.
    EXPECT_EQ(json["9"]["name"], path("") + "frame2.tif");
    EXPECT_EQ(json["9"]["XF"]["type"], "Frame");
    EXPECT_TRUE(json["9"]["XF"].contains("focalLength"));

    tool("GenerateMesh");
    const auto images = basics("Path", product(".i3s"));
    addImages(images);
    ASSERT_EQ(run("GenerateMesh", images), "");
    EXPECT_EQ(told()["8"]["name"], path("") + "frame3.tif");

    // Images that a program may not understand are written as files, which are removed with the others.
    tool("GenerateDSM");
    ASSERT_EQ(run("GenerateDSM", images), "");
    json = told();
    // No method was given, so this is the default. It is the coarse one, hence the sensors without
    // focal length further down.
    EXPECT_EQ(json["method"], "ETM");
    ASSERT_EQ(json["images"].size(), 3u);
    EXPECT_EQ(json["images"][1]["iid"], 9);
    EXPECT_FALSE(json["images"][1]["XF"].contains("focalLength"));
    EXPECT_TRUE(std::filesystem::is_empty(path(folder)));
}

// An image with more than three bands of 16 bits has to reach the program as three bands of bytes,
// on the grid that its method wants.
TEST_F(ToolsTest, ImagesForMatchingAreBytes) {
    const GridGeometry grid{0, 20, 2, 2, 20, 10};
    std::vector<OwnedPlane> planes;
    std::vector<Plane> views;
    for (int band = 0; band < 4; ++band) {
        views.push_back(planes.emplace_back(20, 10, PT_U16).plane());
        views.back().mask.fill(0, 200, true);
        // Values from 0 to 199 * 20 = 3980, which don't fit into a byte, so the image has to be
        // stretched.
        for (int i = 0; i < 200; ++i) static_cast<uint16_t*>(views.back().pixels)[i] = static_cast<uint16_t>(i * 20);
    }
    {
        // The block ends the writer's life before anything reads the file.
        RasterWriter writer(path("large.tif"), formatNamed("TIFF"),
                            {.columns = 20, .rows = 10, .bands = 4, .type = PT_U16, .transform = transformOf(grid)});
        writer.write(0, 0, views);
        writer.finish();
    }
    // The test reads the image like a program that knows such files.
    replaceFile(path("bin/GenerateDSM"),
                "#!/bin/sh\ncp \"$1\" '" + path("told") + "'\ncp \"$(dirname \"$1\")\"/*_rimage.qfr '" +
                    path("seen.qfr") + "'\n",
                0755);
    const auto pair = basics("Path", path("a.las"));
    setProperty(pair.get(), "Image", path("frame1.tif"));
    setProperty(pair.get(), "Image2", path("large.tif"));
    // Not the coarse method, so the right image has to keep its own cells of 2 by 2.
    setProperty(pair.get(), "Method", "SGM");
    ASSERT_EQ(run("GenerateDSM", pair), "");
    // Frame 1 is told by its own path, so it needs no conversion. As a plain file it has no
    // dataset below it either, and so no entry for colours.
    EXPECT_EQ(told()["limage"]["name"], path("frame1.tif"));
    EXPECT_TRUE(told()["limage"]["XF"].contains("focalLength"));
    EXPECT_FALSE(told().contains("RGB"));
    const SourceBands seen = shownPixels(Variant(path("seen.qfr")));
    EXPECT_EQ(seen.count, 3);
    EXPECT_EQ(seen.shape().type(), PT_U8);

    EXPECT_EQ(gridOf(rasterBehind(Variant(path("seen.qfr"))).get()), grid);

    // The colours of a computed image are those of the image below it. Coarse matching wants cells of one size.
    setProperty(pair.get(), "Image", PackObject(CatalogImages(city_.get())[1].datasetName().get()));
    setProperty(pair.get(), "ImageID", 7);
    // In small letters, as the method's case mustn't matter.
    setProperty(pair.get(), "Method", "etm");
    ASSERT_EQ(run("GenerateDSM", pair), "");
    EXPECT_EQ(told()["RGB"], (Json{{"name", path("frame2.tif")}, {"iid", 7}}));
    // The cell size of the left image, 1, now holds for the right one, too. Its 20 by 10 cells of
    // 2 become 40 by 20 cells of 1 over the same area.
    EXPECT_EQ(gridOf(rasterBehind(Variant(path("seen.qfr"))).get()), (GridGeometry{0, 20, 1, 1, 40, 20}));

    // The program would sleep for 60 seconds, and the file named by CancelFlag exists from the
    // start. Ending within 20 seconds proves that the program was stopped and not waited for.
    replaceFile(path("bin/GenerateDSM"), "#!/bin/sh\nsleep 60\n", 0755);
    replaceFile(path("stop"), "");
    setProperty(pair.get(), "CancelFlag", path("stop"));
    const auto start = std::chrono::steady_clock::now();
    EXPECT_NE(run("GenerateDSM", pair), "");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    // The saved chains must go after a cancel as well.
    EXPECT_FALSE(std::ranges::any_of(listing(), [](const std::string& name) { return name.ends_with("image.qfr"); }));
}

// The more an image tells of its bands, the better they are chosen.
TEST_F(ToolsTest, BandsLookNatural) {
    { RasterWriter(path("many.tif"), formatNamed("TIFF"), {.columns = 2, .rows = 2, .bands = 5}).finish(); }
    Ref<IRasterDataset> dataset;
    const auto open = [&] { dataset = openDataset(path("many.tif")).query<IRasterDataset>(); };
    const auto chosen = [&] { return naturalColors(dataset); };
    open();
    // Nothing is known of the bands yet, so the first three are taken.
    EXPECT_EQ(chosen(), (std::array{0, 1, 2}));
    {
        RasterWriter(path("many.tif"), formatNamed("TIFF"),
                     {.columns = 2, .rows = 2, .bands = 5, .colorRoles = {5, 4, 3, 0, 0}}, true)
            .finish();
    }
    // Opened again, because the file was written anew below the old dataset.
    open();
    // The band with role 3 is at index 2, role 4 at 1 and role 5 at 0, and they are chosen in that
    // order.
    EXPECT_EQ(chosen(), (std::array{2, 1, 0}));
    // Names go before the roles in the file. Red is at 3, green at 2 and blue at 1; "Red Edge" at
    // 0 mustn't be taken for red.
    const std::array names{"Red Edge", "blue", "green", "red", "NIR"};
    const std::array wavelengths{"0.66", "0.84", "0.48", "0.44", "0.55"};
    for (int32_t band = 0; band < 5; ++band) {
        Ref<IRasterBand> one;
        check(dataset.query<IRasterBandCollection>()->Item(band, one.out()));
        check(one.query<IRasterBandImpl>()->put_BandName(Bstr(names[static_cast<size_t>(band)])));
    }
    EXPECT_EQ(chosen(), (std::array{3, 2, 1}));
    for (int32_t band = 0; band < 5; ++band)
        check(dataset.query<IRasterKeyProperties>()->SetBandProperty(Bstr("wavelength"), band,
                                                                     Variant(wavelengths[static_cast<size_t>(band)])));
    // Wavelengths go before names: 0.66 is at 0, 0.55 at 4 and 0.48 at 2. The band with 0.44 loses
    // to the one with 0.48. The values are texts here, so they have to be read as numbers.
    EXPECT_EQ(chosen(), (std::array{0, 4, 2}));
}

TEST_F(ToolsTest, CloudsComeFromStoresAndGoBack) {
    // The program joins all clouds, and takes along the map that lies beside one.
    replaceFile(path("bin/FuseDSM"),
                "#!/bin/sh\ntarget=$(sed -n 's/^ \"path\": \"\\(.*\\)\",$/\\1/p' \"$1\")\necho \"$target\" > '" +
                    path("target") +
                    "'\nfor cloud in $(sed -n 's/^  \"\\(.*\\)\",*$/\\1/p' \"$1\"); do\n  cat \"$cloud\" || exit 1\n"
                    "  [ ! -f \"${cloud%.las}.prj\" ] || cp \"${cloud%.las}.prj\" \"${target%.las}.prj\"\n"
                    "done > \"$target\"\n",
                0755);
    TestStore store;
    // Two clouds have the same name, so they need folders of their own. "ab.las" shares the
    // beginning of a name with "a.las" but doesn't belong to it.
    store.files = {{"one/a.las", "1"}, {"one/a.prj", "map"}, {"one/ab.las", "no"}, {"two/a.las", "2"}};
    const std::map<std::string, std::string> before = store.files;
    const auto clouds = basics("Las", std::string(store.place) + "city/tile.las");
    const auto list = [&](const std::vector<std::string>& paths) {
        setProperty(clouds.get(), "LasFiles", Variant(newStringArray(paths)));
    };
    // Two spellings of paths in the store and one local file, which has to be passed on as it is.
    list({std::string(store.place) + "one/a.las", "s3://store/two/a.las", path("here.las")});
    replaceFile(path("here.las"), "3");
    ASSERT_EQ(run("FuseDSM", clouds), "");
    // The contents follow the order of the list, and the fetched clouds haven't overwritten each
    // other.
    EXPECT_EQ(store.files["city/tile.las"], "123");
    EXPECT_EQ(store.files["city/tile.prj"], "map");
    // The product and its map are the two new files. Helper files mustn't get into the store.
    EXPECT_EQ(store.files.size(), before.size() + 2);
    std::string target = readFile(path("target"));
    // The folder in which the product was staged is gone after the run.
    EXPECT_FALSE(std::filesystem::exists(splitPath(target).folder));

    // Now the product is local and only the clouds come from the store.
    setProperty(clouds.get(), "Las", path("tile.las"));
    ASSERT_EQ(run("FuseDSM", clouds), "");
    EXPECT_EQ(readFile(path("tile.las")), "123");

    store.files = before;
    setProperty(clouds.get(), "Las", std::string(store.place) + "city/tile.las");
    // The cloud doesn't exist, so the script fails with a product half made. The store must be
    // just as it was.
    list({std::string(store.place) + "one/none.las"});
    EXPECT_NE(run("FuseDSM", clouds), "");
    EXPECT_EQ(store.files, before);

    // Programs that read images in stores by themselves get the access data in a file for this user alone.
    store.files["photo.tif"] = readFile(path("frame1.tif"));
    check(create<IRasterStoreHelper>(classes::RasterStoreHelper)
              ->RegisterInfo(Bstr("/vsis3/store"), Bstr(""), storeCloud,
                             newJsonObject({{"provider", "MinIO"}, {"key", "secret"}}).get()));
    // The third argument is the file with the access data. The script notes its rights and keeps a
    // copy, as the file is gone after the run.
    replaceFile(path("bin/GenerateDSM"),
                "#!/bin/sh\nstat -c %a \"$3\" > '" + path("rights") + "'\ncp \"$3\" '" + path("stores") + "'\n", 0755);
    const auto pair = basics("Path", path("a.las"));
    for (const char* image : {"Image", "Image2"})
        setProperty(pair.get(), image, std::string(store.place) + "photo.tif");
    ASSERT_EQ(run("GenerateDSM", pair), "");
    EXPECT_EQ(readFile(path("rights")), "600\n");
    // Reads the file back as a program would: into a stream, then into a property set.
    const auto told = newPropertySet();
    const std::string bytes = readFile(path("stores"));
    const Ref<IBlobStream> stream = newMemoryStream();
    check(stream->Write(bytes.data(), static_cast<uint32_t>(bytes.size()), nullptr));
    // Writing has moved the position to the end, and loading starts at the position.
    check(stream->Seek(0, 0, nullptr));
    check(told.query<IPersistStream>()->Load(stream.get()));
    EXPECT_EQ(parseJson(property(told.get(), std::string(store.place) + "photo.tif").text())["key"], "secret");
    EXPECT_FALSE(std::ranges::any_of(listing(), [](const std::string& name) { return name.ends_with(".csc"); }));
}

// All stages run, from pairs to scenes, with programs that only make what they are asked for.
TEST_F(ToolsTest, EachStageFindsWhatTheLastOneMade) {
    Job job({}, newPropertySet(), nullptr);
    computeStereoPairs(job, city_.get(), nullptr, {.minimumAngle = 5});
    const std::string products = path("products");
    // These scripts create the file at "path" and nothing more, so what is tested is how the
    // stages name, find and remove files.
    for (const char* name : {"GenerateDSM", "FuseDSM", "FilterDSM", "TextureDSM", "GenerateMesh"})
        replaceFile(path("bin/") + name, "#!/bin/sh\ntouch \"$(sed -n 's/^ \"path\": \"\\(.*\\)\",$/\\1/p' \"$1\")\"\n",
                    0755);
    // The images lie in another map than this one.
    const Ref<ISpatialReference> map = newReference(SpatialReference::fromCode(32632));
    // Runs one stage with the same tiles of 100 by 100 each time, since later stages look for the
    // files of earlier ones by tile.
    const auto run = [&](const char* stage, const std::string& method = {}) {
        return runSurfaceStage(job, stage,
                               {.mosaic = city_.get(),
                                .filter = nullptr,
                                .folder = products,
                                .name = "City",
                                .reference = map.get(),
                                .cellSize = 0.5,
                                .options = {},
                                .tileWidth = 100,
                                .tileHeight = 100,
                                .method = method});
    };
    const auto count = [&](const std::string& pattern) {
        int found = 0;
        for (const auto& entry : std::filesystem::directory_iterator(products))
            found += matchesFilter(entry.path().filename().string(), pattern);
        return found;
    };
    // Text of the last error, which is also how a stage says why it returned S_FALSE. GetErrorInfo
    // takes the error away, so each one can be read once.
    const auto told = [] {
        Ref<IErrorInfo> info;
        Bstr text;
        if (GetErrorInfo(0, info.out()) == S_OK) check(info->GetDescription(text.out()));
        return text.str();
    };
    EXPECT_EQ(run("GenerateDSM", "MVM"), S_FALSE);  // by tiles, the same as those of later stages
    // Tiles of points that are still to be worked on end in "_f.las". Later stages replace them,
    // so this count is the measure for what follows.
    const int first = count("City_*_f.las");
    EXPECT_GE(first, 2);
    // Programs that fail amid their work leave no half tiles, and the points that they were given stay.
    const std::string filter = readFile(path("bin/FilterDSM"));
    // The script still creates its product first, then waits and fails, so that there is a half
    // tile to remove.
    replaceFile(path("bin/FilterDSM"), filter + "sleep 0.3\nexit 1\n", 0755);
    job.threads = 12;  // all tiles at once
    EXPECT_THROW(run("FilterDSM"), Failure);
    EXPECT_EQ(count("City_*_f.las"), first);
    // Equal to the count of the tiles with "_f": no file without it was left.
    EXPECT_EQ(count("City_*.las"), first);
    replaceFile(path("bin/FilterDSM"), filter, 0755);
    job.threads = 0;
    {
        // This lock is for the whole project and not for one tile.
        const FileLock other(products + "/City.working", FileLock::claimed);
        EXPECT_THROW(run("FilterDSM"), Failure) << "two runs at once";
    }
    run("FilterDSM");
    EXPECT_EQ(told(), "");
    // Each tile with "_f" has become one without it, so the sum stays the same.
    EXPECT_EQ(count("City_*_f.las"), 0);
    EXPECT_EQ(count("City_*.las"), first);
    // The filter has used up the points that this stage looks for, so there is nothing to do, and
    // the reason is told.
    EXPECT_EQ(run("TextureDSM"), S_FALSE);
    EXPECT_TRUE(told().starts_with("There are no points to work on"));
    // This method makes a file for each pair instead of each tile, and these have to be fused
    // afterwards.
    EXPECT_EQ(run("GenerateDSM", "SGM"), S_FALSE);
    EXPECT_GE(count("City_pair_*.las"), 2);
    const std::string fuse = readFile(path("bin/FuseDSM"));
    // A program that ends with 0 but makes nothing. The stage has to notice the missing tile by
    // itself.
    replaceFile(path("bin/FuseDSM"), "#!/bin/sh\n", 0755);
    EXPECT_EQ(run("FuseDSM"), S_FALSE);
    EXPECT_TRUE(told().starts_with("Missing LAS tile: '" + products + "/City_"));
    replaceFile(path("bin/FuseDSM"), fuse, 0755);
    run("FuseDSM");
    const int tiles = count("City_*_f.las");
    EXPECT_GE(tiles, 2);
    // Makes one scene from each tile and removes the points that it has used.
    run("TextureDSM");
    EXPECT_EQ(count("*.i3s"), tiles);
    EXPECT_EQ(count("City_*_f.las"), 0);
    run("FuseDSM");
    run("FilterDSM");
    // The files of the pairs stay for further runs, so they are taken out of the count.
    EXPECT_EQ(count("*.las") - count("City_pair_*.las"), tiles);
    EXPECT_EQ(run("GenerateMesh"), S_FALSE);
    EXPECT_GE(count("*.i3s"), tiles);
}

// Names a fixed folder for the networks. The test places it among the shared properties, where the
// engine is expected to find it.
class Networks final : public Object<Networks, IDeepLearningEnvironment> {
public:
    static constexpr Guid clsid{"00000000-1111-2222-3333-555555555555"};
    static constexpr auto className = "Networks";
    HRESULT get_Folder(BSTR* folder) override { return *folder = Bstr("/networks").detach(), S_OK; }
};

TEST_F(ToolsTest, AnEngineReconstructs) {
    using namespace zn;
    const std::string slashes = "/vsis3/bucket/folder/sub/task.json";
    // The first part goes up to the bucket with its slash, the second is the rest.
    EXPECT_EQ(ParseVsiPath(slashes), (VsiPath{"/vsis3/bucket/", "folder/sub/task.json"}));
    // No store is recognised in this path, so all of it is the second part.
    EXPECT_EQ(ParseVsiPath("/vsi/x"), (VsiPath{"", "/vsi/x"}));
    // Steps like "." and ".." are resolved: "a/./b/../c.json" gives "a/c.json". Backslashes become
    // slashes in the next case.
    EXPECT_EQ(ToEnginePath(ParseVsiPath("/vsiaz/container/a/./b/../c.json")), "/vsiaz/container/a/c.json");
    EXPECT_EQ(ToEnginePath(ParseVsiPath("C:\\data\\task\\job.json")), "C:/data/task/job.json");
    {
        int64_t time = 0;
        // Both callbacks throw, which mustn't pass through the C interface. The engine gets a 1
        // from each instead, as its notes below show.
        Engine engine(path(""), [&](const LogMsg& message) {
            time = message.time;
            EXPECT_FALSE(message.id);
            throw 1;
        });
        const auto keys = newPropertySet(), places = newPropertySet();
        setProperty(keys.get(), "KEY", "1");
        // An empty value has to arrive as a null pointer, and the number is left out, because it
        // is no text.
        setProperty(keys.get(), "NONE", "");
        setProperty(keys.get(), "number", 3);
        setProperty(places.get(), "/vsis3/bucket/x", Variant(keys));
        check(engine.ApplyVsiCredentials(places.get()));
        engine.Process({"", "good"}, [](double) { throw 1; });
        // The engine reports 3 seconds and the message has 30,000,000, that is 10,000,000 units
        // for each second.
        EXPECT_EQ(time, 30'000'000);
        EXPECT_EQ(readFile(path("told.txt")),
                  "/vsis3/bucket/x KEY=1\n/vsis3/bucket/x NONE=null\ngood\nprogress 1\nlog 1\n");
        // It doesn't matter which thread comes first: the stop stays set in the engine, so a
        // cancel before the task ends it as well.
        std::thread other([&] { engine.Cancel(); });
        EXPECT_THROW(engine.Process({"", "endless"}), ProcessingCancelled);
        other.join();
    }
    const auto arguments = newPropertySet(), options = newPropertySet();
    // Fails because there is no task and no folder yet.
    EXPECT_NE(run("KELDA", arguments), "");
    setProperty(options.get(), "ProcessingFolder", path(""));
    setProperty(arguments.get(), "ReconOptions", Variant(options));
    // Runs a task and checks that the result is a text exactly when the command has failed.
    const auto answer = [&](const char* task) {
        Variant result;
        setProperty(arguments.get(), "TaskPath", task);
        const HRESULT status = create<IRasterCommander>(classes::RasterCommander)
                                   ->Execute(Bstr("KELDA"), Variant(arguments), result.out());
        EXPECT_EQ(failed(status), result.type() == VT_BSTR) << "a failure is no success";
        return result;
    };
    EXPECT_EQ(answer("good").as<int32_t>(), 0);
    // This text comes from the engine's own error, the next one from an exception that it raises.
    EXPECT_EQ(answer("bad").text(), "The task is no good.");
    EXPECT_EQ(answer("raising").text(), "out of everything");
    // No folder for networks is known so far, so the engine mustn't have been told one.
    EXPECT_EQ(readFile(path("told.txt")).find("learning"), std::string::npos);

    check(create<ISharedRasterProperties>(classes::SharedRasterProperties)
              ->SetProperty(IDeepLearningEnvironment::key, make<Networks>().query<IUnknown>().get()));
    answer("good");
    EXPECT_TRUE(readFile(path("told.txt")).starts_with("learning /networks\n"));
    // The variable goes before the shared property. It is removed again so that it doesn't reach
    // later runs.
    setenv("QRN_DL_ENV_PATH", "/own", 1);
    answer("good");
    unsetenv("QRN_DL_ENV_PATH");
    EXPECT_TRUE(readFile(path("told.txt")).starts_with("learning /own\n"));
    replaceFile(path("stop"), "");
    setProperty(arguments.get(), "CancelFlag", path("stop"));
    setProperty(arguments.get(), "TaskPath", "endless");
    Variant result;
    // A cancel is neither a success nor an error with a text: status and result both hold the
    // code.
    EXPECT_EQ(
        create<IRasterCommander>(classes::RasterCommander)->Execute(Bstr("KELDA"), Variant(arguments), result.out()),
        E_ABORT);
    EXPECT_EQ(result.as<int32_t>(), E_ABORT);
}

// Builds points that lie exactly on the rays of one photo, has a depth map made of them and
// compares its depths with the lengths of these rays.
TEST_F(ToolsTest, DepthMapsFollowTheGround) {
    const Ref<IFeatureWorkspace> home = newWorkspace(Database::inMemory());
    const Ref<ITable> seen = newTestTable(RegistrationTable::tiePoints, "Points", home),
                      adjusted = newTestTable(RegistrationTable::solutionPoints, "Adjusted", home);
    // The ground is level in this test: each ray ends where it has come down that far.
    const TestBlock::Camera camera = TestBlock::cameraOf(1);
    // Stretches the ray through a pixel until it meets the level ground, and gives it relative to
    // the camera. If the camera were 900 above the level and the ray known down to 600 below the
    // camera, it would be stretched by 1.5.
    const auto rayTo = [&](double column, double row) {
        const TestBlock::Place high = TestBlock::groundAt(camera, column, row);
        const double times = (TestBlock::level - camera.centre[2]) / (high[2] - camera.centre[2]);
        return WKSPointZ{(high[0] - camera.centre[0]) * times, (high[1] - camera.centre[1]) * times,
                         TestBlock::level - camera.centre[2]};
    };
    {
        PointTable points(seen.get());
        SolutionPointTable grounds(adjusted.get());
        TableChange one(points), other(grounds);
        int32_t id = 0;
        // One point for every tenth pixel both ways, beginning at 5. Rows count downwards, so they
        // are stored as negative heights.
        for (int row = 5; row < TestBlock::rows; row += 10)
            for (int column = 5; column < TestBlock::columns; column += 10) {
                const WKSPointZ ray = rayTo(column, row);
                points.insert({.image = 2, .point = ++id, .v1 = double(column), .v2 = -double(row)});
                grounds.insert({.point = id,
                                .place = {camera.centre[0] + ray.x, camera.centre[1] + ray.y, TestBlock::level},
                                .residual = 0.2});
            }
        other.commit();
        // Both tables have to be written before the depth maps are computed from them.
        one.commit();
    }
    const Job job({}, newPropertySet(), nullptr);
    // A file that belongs to the photo but not to the depth map. It has to outlive the removal
    // below.
    replaceFile(path("frame2.tif.aux"), "what somebody knows of the photo");
    computeDepthMaps(job, city_.get(), nullptr, seen.get(), adjusted.get(), "");
    const SourceBands depths = shownPixels(Variant(path("frame2.tif.dm")));
    ASSERT_EQ(depths.count, 2);
    const GridGeometry grid = depths.shape().grid;
    EXPECT_EQ(grid.columns, 512);
    const OwnedPlane first(grid.columns, grid.rows, PT_F32), second(grid.columns, grid.rows, PT_F32);
    const std::array planes{first.plane(), second.plane()};
    depths.read({0, 0, double(grid.columns), double(grid.rows)}, planes);
    // 25 places, 5 by 5: x from 80 to 400 and y from 60 to 300.
    for (int i = 0; i < 25; ++i) {
        const int x = 80 + i % 5 * 80, y = 60 + i / 5 * 60;
        const Coord pixel = grid.centreOf(x, y);
        const WKSPointZ ray = rayTo(pixel.x, -pixel.y);
        // The second band holds the distance from the camera along the ray, not the height
        // difference.
        EXPECT_NEAR(planes[1].as<float>().at(x, y), std::hypot(ray.x, ray.y, ray.z), 0.02) << i;
    }
    // Neither a run that skips existing maps nor a cancelled one may touch the file, so its time
    // must stay the same.
    const auto written = std::filesystem::last_write_time(path("frame2.tif.dm"));
    computeDepthMaps(job, city_.get(), nullptr, seen.get(), adjusted.get(), "SKIPEXISTING=true");
    const auto cancel = create<ITrackCancel>(classes::TrackCancel);
    check(cancel->Cancel());
    EXPECT_THROW(
        computeDepthMaps(Job({}, newPropertySet(), cancel.get()), city_.get(), nullptr, seen.get(), adjusted.get(), ""),
        Failure);
    EXPECT_EQ(std::filesystem::last_write_time(path("frame2.tif.dm")), written);
    // Without points there can be no map, and the old one is removed.
    computeDepthMaps(job, city_.get(), nullptr, nullptr, nullptr, "");
    EXPECT_FALSE(listing().contains("frame2.tif.dm"));
    EXPECT_TRUE(listing().contains("frame2.tif.aux"));

    TestStore store;  // where all photos lie now
    for (const std::string& name : listing())
        if (name.starts_with("frame")) store.files["city/" + name] = readFile(path(name));
    // Counted before a map is made, so that the last check finds a leftover of any name.
    const size_t before = store.files.size();
    const auto list = [](const std::string& folder) { return newStringArray(std::vector<std::string>{folder}); };
    // The mosaic dataset now points to the store, so the map has to be written there, next to its
    // photo.
    check(city_.query<IMosaicDatasetEdit>()->ReplaceFolders(list(splitPath(path("frame1.tif")).folder).get(),
                                                            list(std::string(store.place) + "city").get(), nullptr));
    computeDepthMaps(job, city_.get(), nullptr, seen.get(), adjusted.get(), "");
    EXPECT_TRUE(store.files.contains("city/frame2.tif.dm"));
    computeDepthMaps(job, city_.get(), nullptr, nullptr, nullptr, "");
    EXPECT_EQ(store.files.size(), before);
}

// Outlines drawn on photos are projected to the ground with their sensor models and an elevation
// raster. The same outline must land in the same place however its photo is found.
TEST_F(ToolsTest, ShapesOnPhotosBecomeFeatures) {
    Database base = Database::inMemory();
    Table drawn = base.createTable("Drawn", {.fields = {{"IShape", FieldType::blob}, {"Name"}, {"ImageURI"}, {"Kind"}},
                                             .shape = ShapeKind::polygon});
    Table made = base.createTable("Made", {.fields = {{"Kind"}}, .shape = ShapeKind::polygon, .reference = testMap()});
    const auto add = [&](const Box2& pixels, const char* name, const char* kind) {
        const std::string json = toPlainJson(polygonOf(pixels)).dump();
        drawn.insert({.values = {Blob(json.begin(), json.end()), std::string(name), std::string(), std::string(kind)}});
    };
    // The file is named "frame2", so the case of the name mustn't matter.
    add({100, 50, 300, 250}, "FRAME2", "roof");
    // No photo has this name, and its quote would end a text in a query early. The row has to be
    // passed over without an error.
    add({100, 50, 300, 250}, "no'body", "none");
    // The elevation of the ground, so that rays end where they should.
    const GridGeometry grid{TestBlock::east - 250, TestBlock::north + 250, 1, 1, 500, 500};
    const OwnedPlane heights(500, 500, PT_F32);
    heights.plane().mask.fill(0, heights.plane().size(), true);
    // Each cell has the height of the ground at its centre.
    for (int y = 0; y < 500; ++y)
        for (int x = 0; x < 500; ++x)
            heights.plane().as<float>().at(x, y) =
                static_cast<float>(TestBlock::heightAt(grid.centreOf(x, y).x, grid.centreOf(x, y).y));
    RasterWriter writer(path("dem.tif"), formatNamed("TIFF"),
                        {.columns = 500,
                         .rows = 500,
                         .type = PT_F32,
                         .transform = transformOf(grid),
                         .reference = testMap().withVertical(5703)});
    writer.write(0, 0, {&heights.plane(), 1});
    writer.finish();
    const Ref<IUnknown> dem = openDataset(path("dem.tif"));
    projectImageShapes(newTable(drawn).get(), nullptr, Variant(city_), dem.get(), newTable(made).get());
    ASSERT_EQ(made.count(), 1);
    const Row row = *made.get(1);
    // Fields that both tables have are copied along with the shape.
    EXPECT_EQ(textOf(row.values[0]), "roof");
    EXPECT_FALSE(row.shape.hasZ());
    const TestBlock::Camera camera = TestBlock::cameraOf(1);
    for (const auto& [column, line] : {std::pair(100, 50), {300, 50}, {300, 250}, {100, 250}}) {
        // Outlines count from the corner of a pixel, the test's camera from its centre, so 100
        // there is 99.5 here.
        const TestBlock::Place ground = TestBlock::groundAt(camera, column - 0.5, line - 0.5);
        EXPECT_TRUE(std::ranges::any_of(
            row.shape.points, [&](const Coord& p) { return std::hypot(p.x - ground[0], p.y - ground[1]) < 0.3; }))
            << column << " " << line;
    }
    // Photos are found by their place in a list as well, with rows in any order.
    const auto photos = newArray();
    for (const char* name : {"frame1.tif", "frame2.tif"}) check(photos->Add(openDataset(path(name)).get()));
    const auto list = create<IMosaicRasterImpl>(classes::MosaicRaster);
    check(list->InitFromArguments(photos.get(), nullptr));
    Table counted = base.createTable(
        "Counted", {.fields = {{"IShape"}, {"ImageID", FieldType::integer}, {"Kind"}}, .shape = ShapeKind::polygon});
    const Blob bytes = std::get<Blob>(drawn.get(1)->values[0]);
    // The same JSON as before, in a field of text instead of bytes.
    const Value outline = std::string(bytes.begin(), bytes.end());  // as other programs may keep it
    // The list has two photos, so the id 3 finds none, and two rows are added: for photo 2, which
    // is the one from before, and for photo 1.
    for (const int64_t id : {2, 3, 1}) counted.insert({.values = {outline, id, "photo " + std::to_string(id)}});
    projectImageShapes(newTable(counted).get(), nullptr, Variant(list), dem.get(), newTable(made).get());
    ASSERT_EQ(made.count(), 3);
    EXPECT_EQ(textOf(made.get(2)->values[0]), "photo 2");
    EXPECT_EQ(made.get(2)->shape.points, row.shape.points);
    EXPECT_NE(made.get(3)->shape.points, row.shape.points);
    projectImageShapes(newTable(counted).get(), nullptr, Variant(city_), dem.get(), newTable(made).get());
    // Rows 4 to 6 follow the order of the ids 2, 3 and 1, so row 4 has to equal the first shape.
    ASSERT_EQ(made.count(), 6);  // all three are in the mosaic dataset
    EXPECT_EQ(made.get(4)->shape.points, row.shape.points);

    // A camera on a map in feet has heights in feet, too.
    constexpr double foot = 0.3048;
    const auto inFeet = testCamera(1);
    Ref<IPoint> place;
    double x = 0, y = 0, z = 0;
    check(inFeet->get_SensorPosition(place.out()));
    check(place->QueryCoords(&x, &y));
    check(place->get_Z(&z));
    // The position, its height and the average height are all divided: 304.8 metres are 1000 feet.
    // The elevation raster stays in metres, so heights have to be converted on the way.
    check(inFeet->putref_SensorPosition(newPoint({x / foot, y / foot}, z / foot).get()));
    check(inFeet->put_AverageZ(TestBlock::level / foot));
    const SpatialReference feet = SpatialReference::fromText("+proj=utm +zone=33 +datum=WGS84 +units=ft +type=crs");
    check(inFeet->putref_SpatialReference(newReference(feet).get()));
    const Ref<IUnknown> photo = openDataset(path("frame2.tif"));
    check(photo.query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(inFeet.get()));
    const auto one = newArray();
    check(one->Add(photo.get()));
    const auto other = create<IMosaicRasterImpl>(classes::MosaicRaster);
    check(other->InitFromArguments(one.get(), nullptr));
    // The list has a single photo, so its id is 1, and the filter picks the one row for it.
    projectImageShapes(newTable(counted).get(), newQueryFilter("ImageID = 1").get(), Variant(other), dem.get(),
                       newTable(made).get());
    ASSERT_EQ(made.count(), 7);
    const Shape found = made.get(7)->shape;
    for (size_t i = 0; i < row.shape.points.size(); ++i) {
        // The output is in metres again, and the camera is the same one in other units, so the
        // points have to agree.
        EXPECT_NEAR(found.points.at(i).x, row.shape.points[i].x, 0.01);
        EXPECT_NEAR(found.points.at(i).y, row.shape.points[i].y, 0.01);
    }

    // Has a shape, but no field that tells its photo.
    Table nameless =
        base.createTable("Nameless", {.fields = {{"IShape", FieldType::blob}}, .shape = ShapeKind::polygon});
    EXPECT_THROW(projectImageShapes(newTable(nameless).get(), nullptr, Variant(city_), nullptr, newTable(made).get()),
                 Failure);
}

}  // namespace
}  // namespace vexa
