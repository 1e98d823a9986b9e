/*
 * Lets eight threads read the same scene at once and counts those that get wrong pixels. The test
 * writes two compressed tiles, then a scene that names them and a virtual raster that shows the
 * scene. For each of the two, one thread first opens the datasets through nested calls, and only
 * then do the threads start. They share the source and the expected pixels, but each reads into a
 * plane of its own.
 */
#include "platform/core/file.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_source.h"
#include "platform/raster_store/test_folder.h"

#include <atomic>
#include <cstring>
#include <functional>
#include <thread>
#include <vector>

using namespace vexa;

class PretendedThreadTest : public TestFolder {};

// A scene whose header names two tiles, one above the other, is read directly and through a virtual raster. A single
// thread opens all datasets that the others read.
TEST_F(PretendedThreadTest, EachThreadReadsTilesByItself) {
    constexpr int size = 1024, half = size / 2, threadCount = 8;
    const OwnedPlane plane(size, size, PT_U8);
    auto* const pixels = static_cast<uint8_t*>(plane.plane().pixels);
    // The square exceeds 32 bits from i = 65536 on, which is well defined for unsigned numbers and
    // just wraps.
    for (uint32_t i = 0; i < size * size; ++i) pixels[i] = static_cast<uint8_t>(i * i >> 9);
    setUpGdal();
    const char* const options[] = {"COMPRESS=DEFLATE", nullptr};
    // `row` is the tile's first row in the scene: 0 for 1.tif and 512 for 2.tif. Each tile is
    // closed at the end of its round, so it is complete before the scene is opened.
    for (const int row : {0, half}) {
        const DatasetHandle tile(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            path(row ? "2.tif" : "1.tif").c_str(), size, half, 1, GDT_Byte, const_cast<char**>(options)));
        ASSERT_EQ(tile->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, size, half, pixels + row * size, size, half,
                                                   GDT_Byte, 0, 0, nullptr),
                  CE_None);
    }
    // The sizes in both texts repeat `size` and `half`, and have to be changed along with them.
    replaceFile(path("scene.xml"),
                "<Dimap_Document><Metadata_Identification><METADATA_FORMAT version=\"2.0\"/></Metadata_Identification>"
                "<Raster_Data><Data_Access><Data_Files>"
                "<Data_File tile_R=\"1\" tile_C=\"1\"><DATA_FILE_PATH href=\"1.tif\"/></Data_File>"
                "<Data_File tile_R=\"2\" tile_C=\"1\"><DATA_FILE_PATH href=\"2.tif\"/></Data_File>"
                "</Data_Files></Data_Access><Raster_Dimensions><NROWS>1024</NROWS><NCOLS>1024</NCOLS><NBANDS>1</NBANDS>"
                "<Tile_Set><Regular_Tiling><NTILES_SIZE nrows=\"512\" ncols=\"1024\"/></Regular_Tiling></Tile_Set>"
                "</Raster_Dimensions></Raster_Data></Dimap_Document>");
    replaceFile(path("scene.vrt"),
                "<VRTDataset rasterXSize=\"1024\" rasterYSize=\"1024\"><VRTRasterBand dataType=\"Byte\" band=\"1\">"
                "<SimpleSource><SourceFilename relativeToVRT=\"1\">scene.xml</SourceFilename><SourceBand>1</SourceBand>"
                "</SimpleSource></VRTRasterBand></VRTDataset>");

    for (const char* name : {"scene.xml", "scene.vrt"}) {
        const auto scene = RasterSource::open(path(name));
        // Each call happens inside the use of the one before, so no dataset is given back until
        // all eight are taken. One after the other, the calls could get the same dataset again.
        // Reading a pixel matters, as GDAL opens a tile only when it is first read.
        const std::function<void(int)> openDatasets = [&](int count) {
            if (count == 0) return;
            scene->use([&](GDALDataset& dataset) {
                uint8_t pixel = 0;
                EXPECT_EQ(
                    dataset.GetRasterBand(1)->RasterIO(GF_Read, 0, 0, 1, 1, &pixel, 1, 1, GDT_Byte, 0, 0, nullptr),
                    CE_None);
                openDatasets(count - 1);
            });
        };
        openDatasets(threadCount);
        std::atomic<int> wrongCount = 0;
        std::vector<std::thread> threads;
        for (int i = 0; i < threadCount; ++i)
            threads.emplace_back([&] {
                const OwnedPlane part(size, size, PT_U8);
                // An exception that leaves a thread would end the process. After a failed read,
                // the comparison below decides, as the plane then lacks the expected pixels.
                try {
                    scene->read(1, {0, 0, size, size}, part.plane());
                } catch (const Failure&) {}
                // Adds 1 for a thread with any wrong byte, however many there are.
                wrongCount += std::memcmp(part.plane().pixels, pixels, size * size) != 0;
            });
        // The threads use local variables by reference, and the count is final only when all have
        // ended.
        for (std::thread& thread : threads) thread.join();
        EXPECT_EQ(wrongCount, 0) << name;
    }
}
