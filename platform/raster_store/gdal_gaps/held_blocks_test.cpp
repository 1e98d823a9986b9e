#include "platform/raster_store/gdal_gaps/held_blocks.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// Takes pixels as far as GDAL's cache, and no further.
class FullDisk final : public GDALDataset {
public:
    FullDisk() {
        nRasterXSize = nRasterYSize = 8, eAccess = GA_Update;
        SetBand(1, new Band);
    }

private:
    struct Band final : GDALRasterBand {
        Band() { nBlockXSize = nBlockYSize = 4, eDataType = GDT_Byte, eAccess = GA_Update; }
        CPLErr IReadBlock(int, int, void*) override { return CE_None; }
        CPLErr IWriteBlock(int, int, void*) override { return CE_Failure; }
    };
};

TEST(HeldBlocks, TellWhatCouldNotBeWritten) {
    FullDisk dataset;
    GDALRasterBand* const band = dataset.GetRasterBand(1);
    const GdalErrors errors("a.tif");
    uint8_t row[8] = {};
    ASSERT_EQ(band->RasterIO(GF_Write, 0, 0, 8, 1, row, 8, 1, GDT_Byte, 0, 0, nullptr), CE_None);
    EXPECT_THROW(writeWaitingBlocks(*band, errors), Failure);
}

}  // namespace
}  // namespace vexa
