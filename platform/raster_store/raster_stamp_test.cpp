/*
 * Checks that a raster is read anew once the content behind an unchanged name is replaced, and
 * that slow or failing servers don't spoil this. Mostly the tests write rasters filled with one
 * value and exchange 1 for 2, so a single pixel tells which version was read. The content comes
 * from a TestService, whose handler captures local variables by reference, so assigning to them
 * changes the next answer, or from archives on disk. These variables are declared before the
 * service, so they outlive it.
 */
#include "platform/raster_store/raster_stamp.h"

#include "platform/com/error.h"
#include "platform/core/test_service.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/test_folder.h"

#include <cpl_conv.h>

#include <atomic>
#include <random>
#include <span>

namespace vexa {
namespace {

class RasterStampTest : public TestFolder {
protected:
    // The file is larger than GDAL's first read, so GDAL caches a part and requests the rest later.
    std::string raster(uint8_t value) {
        // Replacing is allowed because the tests call this repeatedly for the same path; otherwise
        // the constructor would fail on the second call.
        RasterWriter writer(path("a.tif"), formatNamed("TIFF"), {.columns = 600, .rows = 600}, true);
        const OwnedPlane plane(600, 600, PT_U8);
        std::fill_n(static_cast<uint8_t*>(plane.plane().pixels), 600 * 600, value);
        plane.plane().mask.setAll();
        writer.write(0, 0, {&plane.plane(), 1});
        // The file is closed, checked and published under its name here, so its bytes can only be
        // read afterwards.
        writer.finish();
        return files::read(path("a.tif"));
    }
    // Reads one cell in column 7. The tests use rows 0 and 599, the first and last, so that stale
    // data is noticed at either end of the raster.
    static int valueOf(const RasterSource& source, double row) {
        const OwnedPlane plane(1, 1, PT_U8);
        source.read(1, {7, row, 1, 1}, plane.plane());
        return *static_cast<uint8_t*>(plane.plane().pixels);
    }
};

TEST_F(RasterStampTest, SeesWhatAServerHasRenewed) {
    std::optional<std::string> served = raster(1);
    TestService service(
        [&](const std::string& name, const std::string&) { return name == "/a.tif" ? served : std::nullopt; });
    // In the first round the ETag changes with the content while the old source is still open. The
    // second round has no ETag. The first ends with value 1 served again, which the second expects
    // at its start.
    for (const bool tells : {true, false}) {
        const std::string address = service.url + "/a.tif";
        if (tells) service.headers = "ETag: \"1\"\r\n";
        auto source = RasterSource::open(address);
        EXPECT_EQ(valueOf(*source, 0), 1);
        served = raster(2);
        if (tells) service.headers = "ETag: \"2\"\r\n";
        else source.reset();  // without an ETag, a change can't be noticed while the source is open
        // Longer than the 100 ms for which stampOfRaster by default reuses a server's answer.
        std::this_thread::sleep_for(std::chrono::milliseconds(120));
        source = RasterSource::open(address);
        EXPECT_EQ(valueOf(*source, 0), 2);
        EXPECT_EQ(valueOf(*source, 599), 2);
        source.reset();

        served.reset();
        std::this_thread::sleep_for(std::chrono::milliseconds(120));
        EXPECT_THROW(RasterSource::open(address), Failure);
        served = raster(1);
        // There is no wait before this, so the failure just seen must not be reused as an answer.
        // The ETag is the same as before the file went missing.
        EXPECT_EQ(valueOf(*RasterSource::open(address), 599), 1) << "one failure isn't the end";
        service.headers.clear();
    }
}

TEST_F(RasterStampTest, WaitsOnceForAServerThatFallsSilent) {
    const std::string served = raster(1);
    std::atomic<bool> isSilent = false;
    TestService service([&](const std::string&, const std::string&) {
        // A silent answer takes up to 300 * 20 ms = 6 s, so a single call that waited for it would
        // exceed the limit of 5 s below.
        for (int i = 0; i < 300 && isSilent; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(20));
        return served;
    });
    const std::string address = service.url + "/a.tif";
    // Age 0 rules out reusing a young answer. This first call is answered, so the server falls
    // silent only after it was reached.
    stampOfRaster(address, std::chrono::milliseconds(0));
    isSilent = true;
    const auto start = std::chrono::steady_clock::now();
    // The limit is for all nine calls together: if each waited just 0.6 s, they would take 5.4 s
    // and fail.
    for (int i = 0; i < 9; ++i) stampOfRaster(address, std::chrono::milliseconds(0));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    // Lets a handler that is still waiting leave its loop after at most one more pause of 20 ms.
    isSilent = false;
}

// Cloud stores answer so under load. GDAL asks again, but its threads don't.
TEST_F(RasterStampTest, CopiesFromAServerThatIsBusyNowAndThen) {
    constexpr int32_t size = 1100;
    RasterWriter writer(path("large.tif"), formatNamed("TIFF"),
                        {.columns = size, .rows = size, .options = {"TILED=YES", "COMPRESS=DEFLATE"}});
    const OwnedPlane plane(size, size, PT_U8);
    // Random bytes hardly compress, so the file stays at about 1100 * 1100 = 1.2 million bytes and
    // takes several requests. The fixed seed makes each run the same.
    std::mt19937 random(1);
    for (uint8_t& value : std::span(static_cast<uint8_t*>(plane.plane().pixels), size * size))
        value = static_cast<uint8_t>(random());
    plane.plane().mask.setAll();
    writer.write(0, 0, {&plane.plane(), 1});
    writer.finish();
    const std::string served = files::read(path("large.tif"));
    int requests = 0;
    TestService service([&](const std::string& name, const std::string& request) -> std::optional<std::string> {
        if (name != "/large.tif") return std::nullopt;
        // Only GET requests are counted, and the 3rd, 6th, 9th and so on get the busy answer.
        return request.starts_with("GET ") && ++requests % 3 == 0 ? "Busy" : served;
    });
    for (const auto& [option, value] : {std::pair("GDAL_HTTP_MAX_RETRY", "5"), {"GDAL_HTTP_RETRY_DELAY", "0.01"}})
        CPLSetConfigOption(option, value);
    EXPECT_NO_THROW(saveRaster(*RasterSource::open(service.url + "/large.tif"), path("copy.tif"), formatNamed("TIFF")));
    // The options hold for the whole process, so they are unset for later tests. This is also
    // reached if the copy throws, as EXPECT_NO_THROW goes on.
    for (const char* option : {"GDAL_HTTP_MAX_RETRY", "GDAL_HTTP_RETRY_DELAY"}) CPLSetConfigOption(option, nullptr);
    // With more than three requests, at least one was refused and another followed it.
    EXPECT_GT(requests, 3);
}

TEST_F(RasterStampTest, SeesTheImagesThatAnItemShowsNow) {
    std::string served = raster(1);
    TestService service([&](const std::string& name, const std::string&) -> std::optional<std::string> {
        if (name == "/a.tif") return served;
        if (name != "/item.json") return std::nullopt;
        return R"({"type": "Feature", "stac_version": "1.0.0", "id": "a", "properties": {}, "assets": {
            "all": {"href": "./a.tif", "roles": ["data"], "type": "image/tiff; application=geotiff"}}})";
    });
    service.headers = "ETag: \"1\"\r\n";
    const auto source = RasterSource::open(service.url + "/item.json");
    EXPECT_EQ(valueOf(*source, 0), 1);
    served = raster(2);
    service.headers = "ETag: \"2\"\r\n";
    std::this_thread::sleep_for(std::chrono::milliseconds(2100));
    // The source isn't opened again: the open one has to notice by itself that the image changed,
    // though the item's text is the same.
    for (const double row : {0, 599}) EXPECT_EQ(valueOf(*source, row), 2);
}

TEST_F(RasterStampTest, SeesWhatAnArchiveHoldsNow) {
    const std::string zip = path("z.zip"), packed = "/vsigzip/" + path("a.tif.gz"), whole = path("whole.bin");
    const std::string size = std::to_string(raster(1).size());
    const auto pack = [&](uint8_t value) {
        const std::string content = raster(value);
        // Writing into an existing zip would add to it instead of starting a new one. If there is
        // none yet, remove does nothing.
        std::filesystem::remove(zip);
        files::write("/vsizip/" + zip + "/in/a.tif", content);
        files::write(packed, content);
        files::write(whole, "before" + content);
    };
    pack(1);
    // The last name gives offset 6, the length of "before", and the size of the raster. It stays
    // right after pack(2) only because both rasters are equally large.
    const std::string names[] = {"/vsizip/" + zip + "/in/a.tif", "/vsizip/{" + zip + "}/in/a.tif", packed,
                                 "/vsisubfile/6_" + size + "," + whole};
    // Keeps the first sources open during pack(2), so the new content must be seen in spite of
    // them.
    std::vector<std::shared_ptr<RasterSource>> open;
    for (const std::string& name : names) EXPECT_EQ(valueOf(*open.emplace_back(RasterSource::open(name)), 0), 1);
    EXPECT_TRUE(IsSubDataset("GTIFF_DIR:1:" + names[0]));
    pack(2);
    for (const std::string& name : names)
        for (const double row : {0, 599}) EXPECT_EQ(valueOf(*RasterSource::open(name), row), 2) << name;
}

}  // namespace
}  // namespace vexa
