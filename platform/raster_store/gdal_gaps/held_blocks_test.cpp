/*
 * Puts GDAL's block cache under pressure and checks that cells survive. Two made-up datasets
 * control what happens during block access: one refuses each write, the other starts a thread that
 * empties the cache in the middle of a read. The remaining tests use GTiff files in GDAL's memory
 * file system and look at the cache or at the cells after reopening. The cache limit belongs to
 * the whole process, so tests that change it put the old one back.
 */
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/gdal_gaps/held_blocks.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/window_read.h"
#include "platform/raster_store/window_write.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

namespace vexa {
namespace {

// Accepts pixels into GDAL's cache, but fails to write them.
class FullDisk final : public GDALDataset {
public:
    FullDisk() {
        nRasterXSize = nRasterYSize = 8;
        eAccess = GA_Update;
        SetBand(1, new Band);
    }

private:
    struct Band final : GDALRasterBand {
        Band() { nBlockXSize = nBlockYSize = 4, eDataType = GDT_Byte, eAccess = GA_Update; }
        CPLErr IReadBlock(int, int, void*) override { return CE_None; }
        CPLErr IWriteBlock(int, int, void*) override { return CE_Failure; }
    };
};

// The row of 8 cells crosses two blocks of 4 x 4. RasterIO only puts them into the cache, so it
// succeeds, and the failure of IWriteBlock appears when writeWaitingBlocks takes them to the file.
TEST(HeldBlocks, TellWhatCouldNotBeWritten) {
    FullDisk dataset;
    GDALRasterBand* const band = dataset.GetRasterBand(1);
    const GdalErrors errors("a.tif");
    uint8_t row[8] = {};
    ASSERT_EQ(band->RasterIO(GF_Write, 0, 0, 8, 1, row, 8, 1, GDT_Byte, 0, 0, nullptr), CE_None);
    EXPECT_THROW(writeWaitingBlocks(*band, errors), Failure);
}

// Rows that are blocks. While the first is read, another thread makes room in the cache if it shall.
class BusyFile final : public GDALDataset {
public:
    BusyFile() {
        nRasterXSize = 8, nRasterYSize = 2;
        eAccess = GA_Update;
        poDriver = GetGDALDriverManager()->GetDriverByName("MEM");
        SetBand(1, new Band(*this));
    }
    // Changed blocks must be written here, while `cells` still exists: the base class, which owns
    // the bands, is destroyed after the members.
    ~BusyFile() override { FlushCache(true); }

    std::string cells = "................";
    bool makesRoom = false;
    std::jthread other;

private:
    struct Band final : GDALRasterBand {
        explicit Band(BusyFile& file) : file(file) {
            nBlockXSize = 8, nBlockYSize = 1, eDataType = GDT_Byte, eAccess = GA_Update;
        }
        // Row 0 is the trigger. The loop waits until a block has left the cache or the thread has
        // ended, and only then are old cells copied. So a changed block that nobody holds may be
        // missing from both the cache and `cells` when its row is loaded.
        CPLErr IReadBlock(int, int row, void* to) override {
            if (row == 0 && file.makesRoom) {
                const GIntBig used = GDALGetCacheUsed64();
                file.other = std::jthread([this] {
                    while (GDALRasterBlock::FlushCacheBlock(TRUE)) {}
                    isDone = true;
                });
                // The block is taken out now, and written when this thread is done.
                while (!isDone && GDALGetCacheUsed64() == used) std::this_thread::yield();
            }
            file.cells.copy(static_cast<char*>(to), 8, static_cast<size_t>(row) * 8);
            return CE_None;
        }
        CPLErr IWriteBlock(int, int row, void* from) override {
            file.cells.replace(static_cast<size_t>(row) * 8, 8, static_cast<const char*>(from), 8);
            return CE_None;
        }
        BusyFile& file;
        std::atomic<bool> isDone = false;
    };
};

TEST(HeldBlocks, KeepCellsWhileOtherThreadsMakeRoom) {
    setUpGdal();
    BusyFile file, beside;
    const GdalErrors errors("a.dat");
    const auto write = [&](BusyFile& to, int column, int row, int rows, char cell) {
        const OwnedPlane plane(4, rows, PT_U8);
        std::memset(plane.plane().pixels, cell, plane.plane().size());
        plane.plane().mask.setAll();
        writePlanes(to, 1, column, row, {&plane.plane(), 1}, errors);
    };
    write(beside, 0, 0, 1, 'c');
    write(file, 0, 1, 1, 'a');
    file.makesRoom = true;
    // The 'a' cells of row 1 are only in the cache when this write loads row 0 and so starts the
    // thread. If row 1 were taken out and loaded from `cells` too early, the result could be
    // "....bbbb....bbbb".
    write(file, 4, 0, 2, 'b');
    file.other.join();
    EXPECT_EQ(beside.cells, "cccc............");  // other files can be written meanwhile
    file.FlushCache(false);
    EXPECT_EQ(file.cells, "....bbbbaaaabbbb");
}

TEST(HeldBlocks, AreReadWhileOtherThreadsMakeRoom) {
    setUpGdal();
    BusyFile file;
    const GdalErrors errors("a.dat");
    const OwnedPlane row(8, 1, PT_U8), all(8, 2, PT_U8);
    std::memset(row.plane().pixels, 'a', 8);
    row.plane().mask.setAll();
    writePlanes(file, 1, 0, 1, {&row.plane(), 1}, errors);
    file.makesRoom = true;
    // Loading row 0 starts the thread while the 'a' cells of row 1 still wait to be written. The
    // read must deliver these, not the old dots.
    readWindow(file, describeRaster("a.dat", file), 1, {0, 0, 8, 2}, {&all.plane(), 1}, Resampling::nearest, true,
               errors);
    file.other.join();
    EXPECT_EQ(std::string(static_cast<const char*>(all.plane().pixels), 16), "........aaaaaaaa");
}

// GDAL would look through all of a full cache for each further block.
TEST(HeldBlocks, DoNotFillTheCache) {
    setUpGdal();
    const GIntBig room = GDALGetCacheMax64();
    GDALSetCacheMax64(1 << 20);
    {
        const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create("/vsimem/full.tif", 3000, 512,
                                                                                          8, GDT_Byte, nullptr));
        const GdalErrors errors("full.tif");
        // 2048 * 512 * 8 bytes are 8 MiB, eight times the limit. The strips are 3000 cells wide,
        // so the part covers none of them fully.
        const OwnedPlanes planes(2048, 512, 8, PT_U8);
        for (const Plane& plane : planes) plane.mask.setAll();
        writePlanes(*file, 1, 0, 0, planes, errors);
        EXPECT_LT(GDALGetCacheUsed64(), 2 << 20);
    }
    GDALSetCacheMax64(room);
}

// Otherwise, rasters that are read meanwhile would lose their blocks at once.
TEST(HeldBlocks, LeaveHalfOfTheCacheToOthers) {
    setUpGdal();
    constexpr const char* path = "/vsimem/half.tif";
    const GIntBig room = GDALGetCacheMax64();
    GDALSetCacheMax64(1 << 20);
    const char* const options[] = {"BLOCKYSIZE=20", nullptr};
    DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path, 1000, 2000, 1, GDT_Byte,
                                                                                const_cast<char**>(options)));
    const GdalErrors errors(path);
    const OwnedPlane plane(1000, 20, PT_U8);
    plane.plane().mask.setAll();
    // Each step fills one block of 1000 * 20 = 20,000 bytes. The 100 steps make 2,000,000, almost
    // twice the limit, while the check below allows three quarters of it, a little more than the
    // half at which finished blocks are written.
    for (int row = 0; row < 2000; row += 20) writePlanes(*file, 1, 0, row, {&plane.plane(), 1}, errors);
    EXPECT_LT(GDALGetCacheUsed64(), 3 << 18);
    file.reset();
    GDALSetCacheMax64(room);
    VSIUnlink(path);
}

// Blocks hold all bands, and large mosaics often lack those without pixels.
TEST(HeldBlocks, KeepHolesOfOtherBands) {
    setUpGdal();
    constexpr const char* path = "/vsimem/holes.tif";
    const GdalErrors errors(path);
    const char* const options[] = {"INTERLEAVE=PIXEL", "SPARSE_OK=YES", nullptr};
    DatasetHandle file(
        GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path, 4, 4, 3, GDT_Byte, const_cast<char**>(options)));
    ASSERT_EQ(file->GetRasterBand(1)->SetNoDataValue(7), CE_None);
    const OwnedPlane cell(1, 1, PT_U8);
    cell.plane().mask.setAll();
    writePlanes(*file, 2, 0, 0, {&cell.plane(), 1}, errors);
    // Closes the file first. With a single reset, Open would run before the old dataset is
    // destroyed, and so before its blocks are written.
    file.reset();
    file.reset(GDALDataset::Open(path));
    uint8_t cells[3] = {};
    // Reads the neighbour of the written cell in all three bands. The array starts with zeros, so
    // a block that was filled with zeros instead of 7 would show.
    EXPECT_EQ(file->RasterIO(GF_Read, 1, 0, 1, 1, cells, 1, 1, GDT_Byte, 3, nullptr, 0, 0, 0, nullptr), CE_None);
    EXPECT_EQ(std::vector(cells, cells + 3), std::vector<uint8_t>(3, 7));
    file.reset();
    VSIUnlink(path);
}

// Other blocks aren't written: otherwise each brush stroke would write all earlier ones again.
TEST(HeldBlocks, LetOthersWait) {
    setUpGdal();
    constexpr const char* path = "/vsimem/held_blocks.tif";
    const GdalErrors errors(path);
    const char* const options[] = {"TILED=YES", "BLOCKXSIZE=16", "BLOCKYSIZE=16", "COMPRESS=LZW", nullptr};
    DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path, 32, 32, 1, GDT_Byte,
                                                                                const_cast<char**>(options)));
    GDALRasterBand* const band = file->GetRasterBand(1);
    uint8_t cells[16] = {};
    ASSERT_EQ(band->RasterIO(GF_Write, 4, 4, 4, 4, cells, 4, 4, GDT_Byte, 0, 0, nullptr), CE_None);
    const GIntBig room = GDALGetCacheMax64();
    GDALSetCacheMax64(3 * GDALGetCacheUsed64());
    {
        const HeldBlocks held({&band, 1}, {20, 20, 4, 4}, errors);
        // The changed cells lie in block (0, 0), the held part in block (1, 1), as 20 / 16 = 1.
        // This call loads nothing: it returns null if the block has left the cache.
        GDALRasterBlock* const other = band->TryGetLockedBlockRef(0, 0);
        EXPECT_TRUE(other);
        if (other) other->DropLock();
    }
    GDALSetCacheMax64(room);
    file.reset();
    VSIUnlink(path);
}

}  // namespace
}  // namespace vexa
