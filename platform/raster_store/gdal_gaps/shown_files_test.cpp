/*
 * Checks storedBlocks for a virtual raster of a TIFF file, and for a second virtual raster that
 * shows the first, so that the search has to pass one and two layers.
 */
#include "platform/raster_store/gdal_gaps/shown_files.h"

#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/test_folder.h"

#include <gdal_utils.h>

using namespace vexa;

class ShownFilesTest : public TestFolder {};

TEST_F(ShownFilesTest, TellTheBlocksThatMustBeReadWhole) {
    setUpGdal();
    struct Case {
        const char *compression, *width, *height;
        int32_t side;  // as told for the virtual raster
    };
    // The first file has large blocks without compression, and the second has compressed blocks of
    // exactly 256, which still count as small. Only the third meets both conditions, so its own
    // size is expected.
    for (const auto& [compression, width, height, side] :
         {Case{"COMPRESS=NONE", "BLOCKXSIZE=512", "BLOCKYSIZE=512", 128},
          Case{"COMPRESS=LZW", "BLOCKXSIZE=256", "BLOCKYSIZE=256", 128},
          Case{"COMPRESS=LZW", "BLOCKXSIZE=512", "BLOCKYSIZE=512", 512}}) {
        SCOPED_TRACE(compression + std::string(width));
        const char* const options[] = {"TILED=YES", compression, width, height, nullptr};
        double place[] = {500000, 1, 0, 5500000, 0, -1};
        // The handle is a temporary, so the file is closed and complete before a virtual raster is
        // built from it.
        DatasetHandle(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path("a.tif").c_str(), 300, 300, 1,
                                                                               GDT_Byte, const_cast<char**>(options)))
            ->SetGeoTransform(place);
        // The order matters, as the second raster is built from the first, which GDALClose has
        // written by then.
        for (const auto& [shown, name] : {std::pair("a.tif", "b.vrt"), {"b.vrt", "of_b.vrt"}}) {
            const std::string file = path(shown);
            const char* const files[] = {file.c_str()};
            GDALClose(GDALBuildVRT(path(name).c_str(), 1, nullptr, files, nullptr, nullptr));
        }
        for (const char* name : {"b.vrt", "of_b.vrt"}) {
            const StoredBlocks blocks = storedBlocks(*openRasterFile(path(name)));
            EXPECT_EQ(blocks.width, side) << name;
            EXPECT_EQ(blocks.height, side) << name;
            // With a side of 128 the answer describes the virtual raster itself, which counts as
            // not packed even above the LZW file.
            EXPECT_EQ(blocks.arePacked, side > 128) << name;
        }
    }
}
