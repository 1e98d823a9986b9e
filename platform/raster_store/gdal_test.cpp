// Tests what this library changes in a process that uses GDAL itself.
#include "platform/raster_store/gdal.h"

#include "platform/core/file.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/raster_source.h"
#include "platform/raster_store/test_folder.h"

#include <filesystem>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace vexa {
namespace {

namespace fs = std::filesystem;

class OwnGdalOfHost : public TestFolder {};

TEST_F(OwnGdalOfHost, HasItsSettingsAndThreads) {
    // The style must be set before EXPECT_EXIT, which runs the binary again for this test alone.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";  // starts a process in which GDAL isn't set up
    // The process sets up GDAL, then forks while it is set up. The child must still be able to
    // write a compressed file with several threads, and the parent passes on the child's exit
    // code.
    const auto work = [&] {
        ::alarm(20);
        ::unsetenv("GDAL_CACHEMAX");  // all tests may run with a tiny cache
        // Asked before setUpGdal, so that the comparison below shows whether the setup changed the
        // size of the cache.
        const GIntBig room = GDALGetCacheMax64();
        setUpGdal();
        for (const char* name :
             {"GDAL_CACHEMAX", "GTIFF_DIRECT_IO", "GDAL_NUM_THREADS", "MRF_BYPASSCACHING", "GDAL_ENABLE_WMS_CACHE"})
            EXPECT_EQ(CPLGetConfigOption(name, nullptr), nullptr) << name;
        EXPECT_EQ(GDALGetCacheMax64(), room);
        if (const pid_t child = ::fork()) {
            // A child that hangs is ended by its own alarm after 5 seconds. WIFEXITED is then
            // false and this process exits with 9, as it does after a failed expectation above.
            int status = 0;
            ::waitpid(child, &status, 0);
            fs::remove_all(path(""));  // this process ends here without a destructor
            ::_exit(WIFEXITED(status) && !HasFailure() ? WEXITSTATUS(status) : 9);
        }
        ::alarm(5);
        // Compression with NUM_THREADS makes the GeoTIFF driver use worker threads. Threads don't
        // survive a fork, so the child needs ones of its own.
        const char* const options[] = {"TILED=YES", "COMPRESS=DEFLATE", "NUM_THREADS=4", nullptr};
        const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            path("a.tif").c_str(), 2048, 2048, 1, GDT_Byte, const_cast<char**>(options)));
        // CE_None is 0, so a successful Fill becomes the exit code that the test expects.
        const CPLErr answer = file->GetRasterBand(1)->Fill(7);
        file->FlushCache(false);
        ::_exit(answer);
    };
    EXPECT_EXIT(work(), testing::ExitedWithCode(0), "");
}

TEST_F(OwnGdalOfHost, MayEndWhileFilesAreKeptOpen) {
    setUpGdal();
    const std::string name = path("a.crf");
    GDALClose(GetGDALDriverManager()->GetDriverByName("CRF")->Create(name.c_str(), 300, 300, 1, GDT_Byte, nullptr));
    const auto source = RasterSource::open(name);
    // Asked once before GDAL ends and once after it. The source must survive the loss of the
    // driver manager, and a later open must find the driver registered again.
    source->metadata("", 0);
    GDALDestroyDriverManager();
    source->metadata("", 0);
    EXPECT_EQ(RasterSource::open(name)->info()->driver, "CRF");
}

// Keeps no pixels, so that threads do nothing but use GDAL's block cache.
class NoFile final : public GDALDataset {
public:
    NoFile() {
        nRasterXSize = nRasterYSize = 1000;
        eAccess = GA_Update;
        SetBand(1, new Band);
    }
    // Flushes while the band is still a whole Band. The destructor of GDALRasterBand could no
    // longer reach the IWriteBlock below.
    ~NoFile() override { FlushCache(true); }

private:
    struct Band final : GDALRasterBand {
        // Small blocks make many cache entries: 1000 x 1000 cells in blocks of 10 x 10 give 10,000
        // blocks for each dataset.
        Band() { nBlockXSize = nBlockYSize = 10, eDataType = GDT_Byte, eAccess = GA_Update; }
        CPLErr IReadBlock(int, int, void*) override { return CE_None; }
        CPLErr IWriteBlock(int, int, void*) override { return CE_None; }
    };
};

// Ending GDAL also destroys the lock of its block cache. Without a new one, this crashes.
TEST_F(OwnGdalOfHost, MayEndBeforeThreadsShareItsCache) {
    setUpGdal();
    const GIntBig room = GDALGetCacheMax64();
    // This is 262,144 bytes, while each dataset has 1,000,000 bytes of pixels. The threads
    // therefore have to evict blocks all the time, which takes the lock of the cache.
    GDALSetCacheMax64(1 << 18);
    GDALDestroyDriverManager();
    setUpGdal();
    std::vector<std::jthread> threads(4);
    for (std::jthread& thread : threads)
        thread = std::jthread([] {
            NoFile file;
            for (int value = 0; value < 3; ++value) EXPECT_EQ(file.GetRasterBand(1)->Fill(value), CE_None);
        });
    // Joins the threads, so that none of them uses the cache when its size is restored for the
    // other tests.
    threads.clear();
    GDALSetCacheMax64(room);
}

TEST_F(OwnGdalOfHost, MayWriteNoCompanionsWhileOthersAreRead) {
    setUpGdal();
    const std::string name = path("a.png");
    const DatasetHandle pixels(GetGDALDriverManager()->GetDriverByName("MEM")->Create("", 9, 9, 1, GDT_Byte, nullptr));
    GDALClose(GetGDALDriverManager()->GetDriverByName("PNG")->CreateCopy(name.c_str(), pixels.get(), TRUE, nullptr,
                                                                         nullptr, nullptr));
    // Written after the PNG is closed, so that the driver can't replace this companion with its
    // own.
    replaceFile(name + ".aux.xml", "<PAMDataset><Metadata><MDI key=\"town\">Ulm</MDI></Metadata></PAMDataset>");
    CPLSetConfigOption("GDAL_PAM_ENABLED", "NO");
    const auto items = RasterSource::open(name)->metadata("", 0);
    // Reset before the expectation, because the option holds for the whole process and would reach
    // later tests.
    CPLSetConfigOption("GDAL_PAM_ENABLED", nullptr);
    EXPECT_TRUE(items.contains("town"));
}

// There is no server. The image is in GDAL's cache, where its name is the hash of its address.
TEST_F(OwnGdalOfHost, WebMapsForWorkWithoutNetworkShowWhatWasKept) {
    setUpGdal();
    // GDAL spreads its cached tiles over folders named after the first characters of the hash,
    // here "b" and "e".
    fs::create_directories(path("kept/b/e"));
    {
        const DatasetHandle pixels(
            GetGDALDriverManager()->GetDriverByName("MEM")->Create("", 256, 256, 1, GDT_Byte, nullptr));
        pixels->GetRasterBand(1)->Fill(100);
        const DatasetHandle kept(GetGDALDriverManager()->GetDriverByName("PNG")->CreateCopy(
            path("kept/b/e/be9a4aa446bce54818f698b3f4154e39").c_str(), pixels.get(), TRUE, nullptr, nullptr, nullptr));
    }
    // The window is 256 cells wide at level 0 with blocks of 256, so the whole map is a single
    // tile. With Unique set to true, GDAL would add another hash to the path of the cache, and the
    // tile wouldn't be found there.
    replaceFile(
        path("map.xml"),
        "<GDAL_WMS><Service name=\"TMS\"><ServerUrl>http://127.0.0.1:8765/${z}/${x}/${y}.png</ServerUrl></Service>"
        "<DataWindow><UpperLeftX>0</UpperLeftX><UpperLeftY>256</UpperLeftY><LowerRightX>256</LowerRightX>"
        "<LowerRightY>0</LowerRightY><TileLevel>0</TileLevel></DataWindow><BlockSizeX>256</BlockSizeX>"
        "<BlockSizeY>256</BlockSizeY><BandsCount>1</BandsCount><OfflineMode>true</OfflineMode><Cache><Path>" +
            path("kept") + "</Path><Unique>False</Unique></Cache></GDAL_WMS>");
    const OwnedPlane pixel(1, 1, PT_U8);
    RasterSource::open(path("map.xml"))->read(1, {9, 9, 1, 1}, pixel.plane());
    // The value can only come from the kept tile, which was filled with 100.
    EXPECT_EQ(pixel.plane().as<uint8_t>().at(0, 0), 100);
}

}  // namespace
}  // namespace vexa
