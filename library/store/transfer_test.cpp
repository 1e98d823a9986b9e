// Files are copied completely or not at all, and no file is skipped without a message.
#include <vexa/mosaic.h>
#include <vexa/stores.h>
#include <vexa/transfer.h>

#include "command/new_command.h"
#include "platform/core/file.h"
#include "platform/core/json.h"
#include "platform/core/path.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/files.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/test_store.h"
#include "platform/raster_store/slices/test_variables.h"
#include "store/copy_file.h"
#include "store/transfer_result.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include <algorithm>
#include <cpl_vsi.h>
#include <csignal>
#include <sys/resource.h>
#include <thread>

namespace vexa {
namespace {

// Gives each test a folder on disk, a place in GDAL's memory file system and one transfer object.
// Settings such as Overwrite stay on that object between runs, so a test that needs the other
// behaviour has to switch them back. `cancel` is null unless a test sets it.
class Transfers : public TestFolder {
protected:
    void TearDown() override {
        // Files below /vsimem/ live as long as the process and not in the test folder, so they
        // would otherwise be there for the next test.
        files::remove(memory);
        TestFolder::TearDown();
    }
    void put(const std::string& name, std::string_view content) {
        makeFolders(splitPath(path(name)).folder);
        // The temporary stream ends with the statement, so the file is written and closed before
        // the next line of a test reads it.
        std::ofstream(path(name)) << content;
    }
    // Runs a transfer and returns its result with the text of the errors.
    std::string run(const std::vector<std::string>& inputs, const std::string& output, const char* filter = "") {
        // check() turns a failing answer into a Failure, which becomes one string such as
        // "80048005 There is no x." Tests can so compare code and message at once, and success is
        // always "done".
        try {
            check(transfer->Transfer(newStringArray(inputs).get(), Bstr(output), Bstr(filter), cancel.get()));
            return "done";
        } catch (const Failure& failure) {
            return toHex(failure.code()) + " " + failure.text();
        }
    }
    static std::string toHex(HRESULT code) {
        // Eight digits and the closing zero. The cast keeps the bits of a negative code, so
        // E_INVALIDARG becomes "80070057".
        char text[9];
        std::snprintf(text, sizeof text, "%08X", static_cast<unsigned>(code));
        return text;
    }
    // All files below a folder, with their contents.
    static std::map<std::string, std::string> contents(const std::string& folder) {
        std::map<std::string, std::string> all;
        // The keys are names relative to the folder, which lets two trees in different places be
        // compared directly. Folders are left out, so an empty one isn't noticed.
        for (const files::Entry& entry : files::list(folder, true))
            if (!entry.facts.isFolder) all[entry.name] = files::read(folder + "/" + entry.name);
        return all;
    }

    const std::string memory = "/vsimem/transfers";
    const Ref<ITransferFiles> transfer = create<ITransferFiles>(classes::TransferFiles);
    Ref<ITrackCancel> cancel;
};

TEST_F(Transfers, TreeGoesToAStoreAndBack) {
    // The files are spread over the top folder and the folders "d", "dd" and "ddd", 30 in each.
    // Their sizes run from 0 to 119 * 997 = 118643 bytes, so an empty file is among them, and each
    // name has a space and a letter outside ASCII.
    for (int i = 0; i < 120; ++i)
        put("tree/" + std::string(static_cast<size_t>(i % 4), 'd') + "/file " + std::to_string(i) + "\u00e4.bin",
            std::string(static_cast<size_t>(i) * 997, static_cast<char>(i)));
    const auto before = contents(path("tree"));
    ASSERT_EQ(before.size(), 120u);
    // One link leads back up to the tree, where a walk that follows it would go round in circles,
    // and the other leads nowhere. Both are made after `before` was read, so neither belongs to
    // what must arrive.
    std::filesystem::create_directory_symlink("..", path("tree/dd/up"));
    std::filesystem::create_symlink("nothing", path("tree/dd/lost"));
    for (const int threads : {0, 4}) {
        // Each round has a store and a folder of its own, so that files from the first can't stand
        // in for missing ones in the second.
        const std::string store = memory + std::to_string(threads), back = path("back" + std::to_string(threads));
        check(transfer->put_NumThreads(threads));
        const std::string told = run({path("tree")}, store);
        EXPECT_TRUE(told.starts_with("80048005 ") && told.find("lost") != std::string::npos) << told;
        // Messages are separated by line breaks, so none means a single error: the lost link is
        // reported, while the link to the parent is passed over silently.
        EXPECT_EQ(std::ranges::count(told, '\n'), 0) << told;
        EXPECT_EQ(run({store + "/"}, back), "done");  // errors of the previous transfer are gone
        EXPECT_TRUE(contents(back) == before);
        // TearDown() removes only `memory` itself, not the names made from it with a number.
        files::remove(store);
    }
}

TEST_F(Transfers, ChoosesAndNames) {
    // The content of each file is its own name.
    for (const char* name :
         {"in/a.TIF", "in/a.tfw", "in/a.txt", "in/sub/b.tif", "in/r.crf/x.tif", "one.tif", "two.tfw"})
        put(name, name);
    struct Case {
        std::vector<std::string> inputs;
        const char* filter;
        std::set<std::string> arrives;
    };
    // In the first case the filter ignores case, as "*.tif" takes a.TIF, and it leaves out a.txt.
    // In the second the folder r.crf arrives under its own name, although a plain folder such as
    // "in" gives only what is inside it. In the third one string holds two paths with a semicolon
    // between them, and b.tif arrives without "sub/". The last shows that the filter also applies
    // to files that are named directly.
    for (const auto& [inputs, filter, arrives] : std::vector<Case>{
             {{path("in")}, "*.tif;*.tfw", {"a.TIF", "a.tfw", "sub/b.tif", "r.crf/x.tif"}},
             {{path("in/r.crf/")}, "", {"r.crf/x.tif"}},
             {{path("one.tif") + " ; " + path("in/sub"), "", path("two.tfw")}, "", {"one.tif", "b.tif", "two.tfw"}},
             {{path("one.tif"), path("two.tfw")}, "*.tfw", {"two.tfw"}}}) {
        for (const std::string& output : {path("out"), memory}) {
            EXPECT_EQ(run(inputs, output, filter), "done");
            std::set<std::string> found;
            for (const auto& [name, content] : contents(output)) found.insert(name);
            EXPECT_EQ(found, arrives) << inputs.front();
            // Overwrite is off, so files left from one case would make the next one fail or would
            // be counted as arrived.
            files::remove(output);
        }
    }
    // The two lists are paired by position: one.tif goes to p and two.tfw to q.
    check(transfer->TransferList(Bstr(path("one.tif") + "|" + path("two.tfw")), Bstr(path("p") + "|" + path("q")),
                                 nullptr, nullptr));
    EXPECT_TRUE(fileExists(path("p/one.tif")) && fileExists(path("q/two.tfw")));
    // Three inputs can't be paired with two outputs. The call is refused before the first copy, so
    // not even the folder r has a file.
    EXPECT_EQ(transfer->TransferList(Bstr("a|b|c"), Bstr(path("r") + "|" + path("s")), nullptr, nullptr), E_INVALIDARG);
    EXPECT_FALSE(fileExists(path("r")));

    // Relative inputs are resolved against the current folder. That folder belongs to the whole
    // process, so it is put back before the checks that follow.
    const auto before = std::filesystem::current_path();
    std::filesystem::current_path(path(""));
    EXPECT_EQ(run({"one.tif"}, path("t"), ""), "done");
    std::filesystem::current_path(path("in"));
    EXPECT_EQ(run({"r.crf"}, path("t"), ""), "done");
    std::filesystem::current_path(before);
    EXPECT_TRUE(fileExists(path("t/one.tif")) && fileExists(path("t/r.crf/x.tif")));

    // A filter that starts with "$conxnfiles:" names a connection file instead of a pattern. The
    // transfer still copies one.tif, the store is registered afterwards, and its option reaches
    // GDAL for paths of this store.
    put("store.json", R"({"path": "/cloudStores/here", "provider": "MinIO", "info": {"objectStore": "here",
                          "endpoint": "host", "options": {"AWS_ACCESS_KEY_ID": "secret"}}})");
    EXPECT_EQ(run({path("one.tif")}, path("s"), ("$conxnfiles:" + path("store.json")).c_str()), "done");
    EXPECT_EQ(create<IRasterStoreHelper>(classes::RasterStoreHelper)->IsRegistered(Bstr("/vsis3/here/a")), S_OK);
    EXPECT_STREQ(VSIGetPathSpecificOption("/vsis3/here/a", "AWS_ACCESS_KEY_ID", ""), "secret");
}

// A worker learns of the stores from the connection files that come with the command.
TEST_F(Transfers, CommandsBringTheirConnections) {
    put("one", "1");
    // The argument is built by hand, as the command receives it, so that nothing but its own
    // content can tell the worker about the store.
    const auto argument = newPropertySet(), item = newPropertySet();
    setProperty(item.get(), "BasePath", path(""));
    setProperty(item.get(), "RelPath", "one");
    const auto list = [](std::initializer_list<Variant> elements) {
        const auto array = create<IVariantArray>(classes::VariantArray);
        for (const Variant& element : elements) check(array->Add(element));
        return Variant(array);
    };
    setProperty(argument.get(), "InputURIs", list({Variant(item)}));
    setProperty(argument.get(), "OutputURIs", list({Variant("/fileShares/memory")}));
    setProperty(argument.get(), "Overwrite", false);
    // Gives the code in hex if the command itself fails, and otherwise the number of errors in its
    // result. "0" therefore means that the command ran and each item was copied.
    const auto copy = [&] {
        Variant result;
        const HRESULT status = create<IRasterCommander>(classes::RasterCommander)
                                   ->Execute(Bstr("TransferFiles"), Variant(argument), result.out());
        return failed(status) ? toHex(status) : std::to_string(TransferResult::unpack(result).errors.size());
    };
    // An output that can't be resolved fails the whole command, so the answer is a code and not a
    // result with one error.
    EXPECT_EQ(copy(), toHex(E_INVALIDARG));  // the store isn't registered

    put("store.json", R"({"path": "/fileShares/memory", "info": {"path": ")" + memory + R"("}})");
    // Here the connection files come as an array of strings, the first of the two forms that the
    // command accepts.
    setProperty(argument.get(), "ConnectionFiles", Variant(newStringArray(std::vector{path("store.json")})));
    EXPECT_EQ(copy(), "0");
    // The share's path stands for the folder in its connection file, so "/fileShares/memory" and
    // `memory` are the same place.
    EXPECT_EQ(files::read(memory + "/one"), "1");
}

TEST_F(Transfers, TellsWhatWasNotCopied) {
    put("in/a", "new");
    put("in/b", "b");
    for (const std::string& output : {path("out"), memory}) {
        files::makeFolder(output);
        files::write(output + "/a", "old");
        // Two problems give two lines under one code. The missing input comes first although it
        // was named last, and b is copied in spite of both.
        EXPECT_EQ(run({path("in"), path("gone")}, output),
                  "80048005 There is no " + path("gone") + ".\n" + output + "/a exists already.");
        EXPECT_EQ(contents(output), (std::map<std::string, std::string>{{"a", "old"}, {"b", "b"}}));
        check(transfer->put_Overwrite(VARIANT_TRUE));
        EXPECT_EQ(run({path("in")}, output), "done");
        EXPECT_EQ(files::read(output + "/a"), "new");
        // The same object serves the next output, which again needs the refusal to overwrite.
        check(transfer->put_Overwrite(VARIANT_FALSE));
    }
    EXPECT_EQ(run({path("in")}, path("in/a")).substr(0, 8), "80070057");  // the output is an existing file
    EXPECT_EQ(run({path("in")}, path("in/below")), "done");               // without copying the output into itself
    // These are a, b, below/a and below/b. If the walk went into its own output, there would be
    // more.
    EXPECT_EQ(contents(path("in")).size(), 4u);
    // With overwriting allowed, the refusal below can only come from source and target being the
    // same file. The old content must survive it.
    check(transfer->put_Overwrite(VARIANT_TRUE));
    EXPECT_EQ(run({path("in/a")}, path("in")), "80048005 " + path("in/a") + " can't be copied to itself.");
    EXPECT_EQ(readFile(path("in/a")), "new");

    // Names of a site's stores must not be taken for local folders.
    EXPECT_EQ(run({path("in/a")}, "/cloudStores/unknown/a").substr(0, 8), toHex(E_INVALIDARG));
    // From here on "/fileShares/in" stands for the folder "in", both as the start of an input and
    // of an output.
    check(create<IRasterStoreHelper>(classes::RasterStoreHelper)
              ->RegisterInfo(Bstr("/fileShares/in"), nullptr, storeFileShare,
                             newJsonObject({{"path", path("in")}}).get()));
    EXPECT_EQ(run({"/fileShares/in/b"}, "/fileShares/in/site"), "done");
    EXPECT_EQ(readFile(path("in/site/b")), "b");

    cancel = create<ITrackCancel>(classes::TrackCancel);
    // Cancelled before the start, so the first check already ends the transfer and no file
    // arrives.
    check(cancel->Cancel());
    EXPECT_EQ(run({path("in")}, path("other")), toHex(E_ABORT) + " The transfer was cancelled.");
    EXPECT_TRUE(contents(path("other")).empty());
}

TEST_F(Transfers, BrokenCopyLeavesTheOldFile) {
    // 20 << 20 is 20 MiB, large enough that the copy is still under way when it is stopped or
    // reaches the limit set below.
    put("large", std::string(20 << 20, 'x'));
    put("out/large", "old");
    files::write(memory + "/large", "old");
    // The callback is asked whether to go on, and false stops the copy. Overwriting is allowed
    // here, so the old file is kept only because the new one never became complete.
    EXPECT_THROW(transferFile(path("large"), memory + "/large", true, [] { return false; }), Failure);
    EXPECT_EQ(contents(memory), (std::map<std::string, std::string>{{"large", "old"}}));

    check(transfer->put_Overwrite(VARIANT_TRUE));
    // A limit of 1 << 20 bytes, or 1 MiB, on the size of files makes writing fail partway, much as
    // a full disk would.
    rlimit usual;
    ::getrlimit(RLIMIT_FSIZE, &usual);
    // By default this signal ends the process. When it is ignored, the write returns an error
    // instead, which the transfer can report.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit is lowered. The hard limit stays as it was, since a process without
    // special rights couldn't raise it again.
    const rlimit small{1 << 20, usual.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &small);
    // The answer is kept and examined after limit and signal are back to normal, so that a failing
    // check doesn't leave them changed for later tests.
    const std::string told = run({path("large")}, path("out"));
    ::setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, handler);
    EXPECT_EQ(told.substr(0, 8), "80048005");
    // The comparison covers the whole folder, so a partial file left beside the old one would fail
    // it too.
    EXPECT_EQ(contents(path("out")), (std::map<std::string, std::string>{{"large", "old"}}));
}

// Programs that have the old raster open read the new one from then on.
TEST_F(Transfers, TakeThePlaceOfOpenRasters) {
    // Writes a raster of 9 by 9 pixels that all have the given value and are all valid, and
    // returns it opened for reading.
    const auto reader = [&](const std::string& name, double value) {
        RasterWriter writer(path(name), formatNamed("TIFF"), {.columns = 9, .rows = 9}, true);
        const OwnedPlane all(9, 9, PT_U8);
        all.plane().mask.setAll();
        fillPlane(all.plane(), value);
        writer.write(0, 0, {&all.plane(), 1});
        return writer.finish();
    };
    const auto open = reader("a.tif", 100);
    // The values run from 1 to 49 and the first file has 100, so the pixel differs from the one
    // before in each round and an old one can't pass for the new.
    for (int value = 1; value < 50; ++value) {
        reader("b.tif", value);
        const OwnedPlane pixel(1, 1, PT_U8);
        // Reading before the replacement gives the open raster the chance to hold on to old
        // pixels, which the second read would then reveal.
        open->read(1, {0, 0, 1, 1}, pixel.plane());
        transferFile(path("b.tif"), path("a.tif"), true, [] { return true; });
        open->read(1, {0, 0, 1, 1}, pixel.plane());
        ASSERT_EQ(pixel.plane().as<uint8_t>().at(0, 0), value);
    }
}

// Folders with the same name aren't mixed, and the mosaic dataset refers to the copies.
TEST_F(Transfers, MovesTheImagesOfAMosaicDataset) {
    const auto images = newStringArray();
    // Both folders are called "tiles". The images have 5 and 7 rows, which tells later which one
    // is behind a path. The semicolon in the second name would split it if paths were joined into
    // one string, as the inputs of Transfer() may be.
    for (const char* name : {"a/tiles", "b/tiles"}) {
        makeFolders(path(name));
        const std::string image = path(std::string(name) + (*name == 'a' ? "/one.tif" : "/one;two.tif"));
        RasterWriter(image, formatNamed("TIFF"), {.columns = 5, .rows = *name == 'a' ? 5 : 7}).finish();
        check(images->Add(Bstr(image)));
    }
    const auto city = create<IMosaicDatasetEdit>(classes::MosaicDataset);
    check(city->Create(Bstr(path("City.qmd")), nullptr));
    check(city->AddItems(images.get(), nullptr, nullptr, nullptr));
    // A plain list of paths is refused, because there is no dataset in it whose references could
    // be changed.
    EXPECT_EQ(transfer->TransferMosaicDatasetItems(images.get(), Bstr(path("out")), nullptr, nullptr), E_INVALIDARG);
    check(transfer->TransferMosaicDatasetItems(city.get(), Bstr(path("out")), nullptr, nullptr));
    // With the originals gone, the rasters opened below can only come from the copies.
    files::remove(path("a"));
    files::remove(path("b"));

    Ref<IEnumDataset> items;
    check(city.query<IMemberDatasets>()->get_Members(items.out()));
    // The second folder "tiles" gets the name "tiles_1", and the members keep their order.
    for (const auto& [image, rows] : {std::pair("out/tiles/one.tif", 5), std::pair("out/tiles_1/one;two.tif", 7)}) {
        Ref<IDataset> item;
        Ref<IStringArray> found;
        ASSERT_EQ(items->Next(item.out()), S_OK);
        ASSERT_EQ(item.query<IDatasetFiles>()->get_Files(found.out()), S_OK);
        EXPECT_EQ(valuesOf(found.get()).front(), path(image));
        Ref<IRaster> raster;
        int32_t height = 0;
        ASSERT_EQ(item.query<IRasterDataset>()->CreateDefaultRaster(raster.out()), S_OK);
        ASSERT_EQ(raster.query<IRasterProps>()->get_Height(&height), S_OK);
        EXPECT_EQ(height, rows);
    }

    const TestStore store;
    put("near.json", R"({"path": "/cloudStores/near", "provider": "MinIO", "info": {"objectStore": "store"}})");
    const auto options = newPropertySet();
    // The connection file comes in the filter option here, just as Transfer() takes it in its
    // filter argument.
    setProperty(options.get(), "filter", "$ConxnFiles:" + path("near.json"));
    check(transfer->TransferMosaicDatasetItems(city.get(), Bstr("/cloudStores/near/city"), options.get(), nullptr));
    // The name in the store begins after "/cloudStores/near/", so "city" is its first part.
    EXPECT_TRUE(store.files.contains("city/tiles/one.tif"));
}

// Cameras give the same names on each card.
TEST_F(Transfers, KeepWhatEarlierOnesBrought) {
    // The images are squares, so the number of columns later shows which photo is behind a name.
    const auto photo = [&](const std::string& name, int32_t size) {
        makeFolders(splitPath(path(name)).folder);
        RasterWriter(path(name), formatNamed("TIFF"), {.columns = size, .rows = size}).finish();
        return path(name);
    };
    const auto catalog = [&](const char* name, const std::vector<std::string>& images) {
        const auto city = create<IMosaicDatasetEdit>(classes::MosaicDataset);
        check(city->Create(Bstr(path(name)), nullptr));
        check(city->AddItems(newStringArray(images).get(), nullptr, nullptr, nullptr));
        return city;
    };
    const auto imagesOf = [](const Ref<IMosaicDatasetEdit>& city) {
        std::vector<std::string> images;
        Ref<IEnumDataset> items;
        check(city.query<IMemberDatasets>()->get_Members(items.out()));
        // check() throws on failure but lets other success codes through, and the one given at the
        // end of the list stops the loop.
        for (Ref<IDataset> item; check(items->Next(item.out())) == S_OK;) {
            Ref<IStringArray> files;
            check(item.query<IDatasetFiles>()->get_Files(files.out()));
            images.push_back(valuesOf(files.get()).front());
        }
        return images;
    };
    // The moves share these options, so a filter set later applies to each following move until it
    // is emptied.
    const auto options = newPropertySet();
    const auto move = [&](const Ref<IMosaicDatasetEdit>& city) {
        return transfer->TransferMosaicDatasetItems(city.get(), Bstr(path("out")), options.get(), nullptr);
    };
    const auto city = catalog("City.qmd", {photo("card1/DCIM/1.tif", 5)});
    check(transfer->put_Overwrite(VARIANT_TRUE));
    check(move(city));
    // The first photo already refers to out/DCIM. The new one also comes from a folder "DCIM" and
    // is also called 1.tif, so with overwriting on it would replace the first if it went to the
    // same folder. It goes to DCIM_1 instead.
    check(city->AddItems(newStringArray(std::vector{photo("card2/DCIM/1.tif", 7)}).get(), nullptr, nullptr, nullptr));
    check(move(city));
    // A further move finds both images in place. It must neither copy them again under DCIM_2 nor
    // change their paths.
    check(move(city));
    EXPECT_EQ(imagesOf(city), (std::vector{path("out/DCIM/1.tif"), path("out/DCIM_1/1.tif")}));
    EXPECT_EQ(RasterSource::open(path("out/DCIM/1.tif"))->info()->columns, 5);
    EXPECT_EQ(RasterSource::open(path("out/DCIM_1/1.tif"))->info()->columns, 7);
    EXPECT_FALSE(fileExists(path("out/DCIM_2")));

    // A folder within one that is copied stays if it is in its place already.
    const auto mixed = catalog("Mixed.qmd", {photo("out/own.tif", 3), path("out/DCIM/1.tif"), photo("gone/a.tif", 3)});
    // The image is removed after it was added, so the dataset refers to a missing file. The move
    // must succeed nevertheless.
    std::filesystem::remove(path("gone/a.tif"));
    check(move(mixed));
    // own.tif lies directly in the output folder, and its folder "out" is treated like any other
    // source, which gives out/out/own.tif. The image in out/DCIM stays where it is.
    EXPECT_EQ(imagesOf(mixed).at(0), path("out/out/own.tif"));
    EXPECT_EQ(imagesOf(mixed).at(1), path("out/DCIM/1.tif"));

    // The filter leaves an image out, so that its folder goes on being used.
    const auto town = catalog("Town.qmd", {photo("town/a.tif", 3), photo("town/b.tif", 3)});
    setProperty(options.get(), "filter", "a.*");
    check(move(town));
    EXPECT_TRUE(fileExists(path("out/town/a.tif")));
    // Only a.tif was copied. Since b.tif is still needed from the old folder, both images go on
    // referring to it.
    EXPECT_EQ(imagesOf(town), (std::vector{path("town/a.tif"), path("town/b.tif")}));
    setProperty(options.get(), "filter", "");

    TestStore store;
    store.files["far/c.tif"] = files::read(path("town/a.tif"));
    store.files["far/c.tfw"] = "1\n0\n0\n-1\n0\n0\n";
    const std::string archive = "/vsizip/" + path("old.zip");
    // The archive is made by writing through GDAL's zip file system.
    files::write(archive + "/d.tif", store.files["far/c.tif"]);
    const auto others = catalog("Others.qmd", {std::string("s3://store/far/c.tif"), archive + "/d.tif"});
    // A new thread doesn't know the stores of other tests.
    std::thread([&] { EXPECT_EQ(move(others), S_OK); }).join();
    // The last part of the source's folder gives the new folder its name: "far" for the store and
    // "old.zip" for the archive, whose name becomes that of an ordinary folder.
    EXPECT_EQ(imagesOf(others), (std::vector{path("out/far/c.tif"), path("out/old.zip/d.tif")}));
    EXPECT_TRUE(fileExists(path("out/far/c.tfw")));
}

// Hosts delete the old folder after a transfer that answers S_OK.
TEST_F(Transfers, LeavesNoDamagedImageBehind) {
    makeFolders(path("a"));
    std::vector<std::string> images;
    for (const char* name : {"a/whole.tif", "a/damaged.tif", "a/gone.tif"}) {
        images.push_back(path(name));
        RasterWriter(images.back(), formatNamed("TIFF"), {.columns = 5, .rows = 5}).finish();
    }
    const auto city = create<IMosaicDatasetEdit>(classes::MosaicDataset);
    check(city->Create(Bstr(path("City.qmd")), nullptr));
    check(city->AddItems(newStringArray(images).get(), nullptr, nullptr, nullptr));
    // The dataset took the images in while they were whole. Afterwards one becomes text that isn't
    // a TIFF and another is deleted, so that the transfer meets references to both.
    put("a/damaged.tif", "what is left");
    put("a/damaged.tfw", "1\n0\n0\n-1\n0\n0\n");
    files::remove(images[2]);
    const auto options = newPropertySet();
    // Only whole.tif passes the filter. The damaged image stays behind, so the dataset must keep
    // all its old paths, or the host would delete a file that is still in use.
    setProperty(options.get(), "filter", "whole.*");
    check(transfer->TransferMosaicDatasetItems(city.get(), Bstr(path("some")), options.get(), nullptr));
    EXPECT_EQ(MosaicStore::open(path("City.qmd")).images(), images) << "the damaged image isn't in the new folder";
    check(transfer->TransferMosaicDatasetItems(city.get(), Bstr(path("out")), nullptr, nullptr));
    // Without a filter the damaged file is copied byte for byte with its world file, and the
    // dataset refers to the copy.
    EXPECT_EQ(files::read(path("out/a/damaged.tif")), "what is left");
    EXPECT_TRUE(fileExists(path("out/a/damaged.tfw")));
    EXPECT_EQ(MosaicStore::open(path("City.qmd")).images()[1], path("out/a/damaged.tif"));
}

// For a part of a file, the whole file is copied. Virtual rasters are refused before anything is copied.
TEST_F(Transfers, MovesTheFilesOfPartsAndRefusesVirtualRasters) {
    makeFolders(path("a"));
    writeSea(path("a/sea.nc"));
    // The first name means the variable "temp" within sea.nc, not a file of its own. The virtual
    // raster made below refers to that variable.
    const std::string variable = "NETCDF:\"" + path("a/sea.nc") + "\":temp", shown = path("a/shown.vrt");
    const DatasetHandle sea(GDALDataset::Open(variable.c_str(), GDAL_OF_RASTER));
    DatasetHandle(GetGDALDriverManager()->GetDriverByName("VRT")->CreateCopy(shown.c_str(), sea.get(), false, nullptr,
                                                                             nullptr, nullptr));
    for (const auto& [image, answer] : {std::pair(variable, S_OK), std::pair(shown, E_FAIL)}) {
        const std::string out = path(answer == S_OK ? "parts" : "virtual");
        const auto city = create<IMosaicDatasetEdit>(classes::MosaicDataset);
        check(city->Create(Bstr(out + ".qmd"), nullptr));
        check(city->AddItems(newStringArray(std::vector{image}).get(), nullptr, nullptr, nullptr));
        EXPECT_EQ(transfer->TransferMosaicDatasetItems(city.get(), Bstr(out), nullptr, nullptr), answer) << image;
        // The refused transfer must not even leave an empty output folder.
        EXPECT_EQ(std::filesystem::exists(out), answer == S_OK);
        Ref<IEnumDataset> items;
        Ref<IDataset> item;
        Ref<IStringArray> found;
        check(city.query<IMemberDatasets>()->get_Members(items.out()));
        check(items->Next(item.out()));
        check(item.query<IDatasetFiles>()->get_Files(found.out()));
        // Only the path inside the name changes. "NETCDF:" and ":temp" stay around it, so the item
        // still shows the same variable. The refused dataset keeps its old reference.
        EXPECT_EQ(valuesOf(found.get()).front(), answer == S_OK ? "NETCDF:\"" + out + "/a/sea.nc\":temp" : shown);
    }
}

// Commands may come from other processes. Names in them must not lead out of the folders.
TEST_F(Transfers, ItemsStayInTheirFolders) {
    put("in/a", "a");
    put("secret", "s");
    const auto items = create<IVariantArray>(classes::VariantArray),
               outputs = create<IVariantArray>(classes::VariantArray);
    // The folder must exist beforehand, because the command refuses an output folder that isn't
    // there.
    std::filesystem::create_directory(path("out"));
    check(outputs->Add(Variant(path("out"))));
    // The first two names lead out of "in", one by going up and one as a full path. The third is a
    // file in it, and the empty one means the whole folder, which brings "a" a second time.
    // Overwrite is on, so that this isn't an error.
    for (const std::string& name : {std::string("../secret"), path("secret"), std::string("a"), std::string()}) {
        const auto item = newPropertySet();
        setProperty(item.get(), "BasePath", path("in"));
        setProperty(item.get(), "RelPath", name);
        check(items->Add(Variant(item)));
    }
    const auto argument = newPropertySet();
    setProperty(argument.get(), "Overwrite", true);
    setProperty(argument.get(), "OutputURIs", Variant(outputs));
    setProperty(argument.get(), "InputURIs", Variant(items));
    const auto commander = create<IRasterCommander>(classes::RasterCommander);
    Variant result;
    check(commander->Execute(Bstr("TransferFiles"), Variant(argument), result.out()));
    const TransferResult told = TransferResult::unpack(result);
    // All four items are counted, including the two that gave errors.
    EXPECT_EQ(told.processedCount, 4);
    EXPECT_EQ(told.errors.size(), 2u);
    // Besides the folder "out", the top folder must look as before, with nothing written next to
    // it.
    EXPECT_EQ(listing(), (std::set<std::string>{"in", "out", "secret"}));
    EXPECT_EQ(contents(path("out")), (std::map<std::string, std::string>{{"a", "a"}}));
}

TEST(Credentials, BelongToAUrlAndAllBelow) {
    const auto manager = create<ICredentialManager2>(classes::CredentialManager);
    // Joins token and referer with a comma and marks the answer: nothing for S_OK, "?" for S_FALSE
    // and "!" for a failure. A token without a referer therefore gives "t,?".
    const auto tokenFor = [&](const char* url) {
        Bstr token, referer;
        const HRESULT answer = manager->GetCredential(Bstr(url), token.out(), referer.out());
        return token.str() + "," + referer.str() + (answer == S_OK ? "" : answer == S_FALSE ? "?" : "!");
    };
    check(manager->Add(Variant(R"({"url": "https://host/a", "token": "old", "referer": "r"})")));
    // Adding the same URL again replaces its token, so "new" is expected below.
    check(manager->Add(Variant(R"({"url": "https://host/a", "token": "new", "referer": "r"})")));
    check(manager->Add(Variant(R"({"url": "https://other/", "token": "t"})")));
    // An empty URL is accepted but applies to nothing. If it counted as the start of every URL,
    // "none" would turn up in the answers below.
    check(manager->Add(Variant(R"({"url": "", "token": "none"})")));
    // A list, an object without a URL and text that isn't JSON are refused, as is a number.
    for (const char* bad : {"[]", "{\"token\": \"t\"}", "text"}) EXPECT_EQ(manager->Add(Variant(bad)), E_INVALIDARG);
    EXPECT_EQ(manager->Add(Variant(7)), E_INVALIDARG);
    for (const auto& [url, wanted] :
         std::initializer_list<std::pair<const char*, const char*>>{{"HTTPS://Host/A/b.tif", "new,r"},
                                                                    {"https://host/a?x", "new,r"},
                                                                    {"https://host/ab", ",?"},
                                                                    {"https://host/", ",?"},
                                                                    {"https://other/x", "t,?"},
                                                                    {"https://other.evil/", ",?"},
                                                                    {"", ",!"}})
        EXPECT_EQ(tokenFor(url), wanted) << url;
    check(manager->Clear());
    EXPECT_EQ(tokenFor("https://host/a"), ",?");
}

}  // namespace
}  // namespace vexa
