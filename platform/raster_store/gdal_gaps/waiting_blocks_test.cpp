/*
 * Checks when cells wait, when they reach the file, and what readers see in between, with files on
 * disk, one in GDAL's memory, and a dataset that fails on purpose. Several tests shrink GDAL's
 * cache to 1 MB, as the room for waiting blocks depends on it; the fixture restores the size. To
 * tell whether cells still wait, tests compare the use of the cache or the size of files, or open
 * a file a second time. Random pixels keep packed blocks large.
 */
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/gdal_gaps/waiting_blocks.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/window_read.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <random>
#include <thread>

namespace vexa {
namespace {

struct WaitingBlocksTest : TestFolder {
    void SetUp() override {
        TestFolder::SetUp();
        setUpGdal();
    }
    // The size of the cache holds for the whole process, so a test that shrinks it would change
    // those after it.
    ~WaitingBlocksTest() override { GDALSetCacheMax64(room); }

    uintmax_t filesBytes() const {  // also in drafts
        uintmax_t bytes = 0;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(path("")))
            if (entry.is_regular_file()) bytes += entry.file_size();
        return bytes;
    }

    const GIntBig room = GDALGetCacheMax64();
};

// Sets each byte, not each pixel: 255 in a PT_U16 plane gives 65535, which is full opacity in an
// alpha band.
void fill(const Plane& plane, int value) {
    std::memset(plane.pixels, value, plane.size() * static_cast<size_t>(bytesPerPixel(plane.type)));
    plane.mask.setAll();
}
void paint(RasterSource& source, int column, int row, int side, int value) {
    const auto info = source.info();
    const OwnedPlanes brush(side, side, info->bands);
    for (const Plane& plane : std::span<const Plane>(brush)) fill(plane, value);
    source.write(1, column, row, brush);
}

// Other threads would write changed blocks from there at any time, and look through all of them when it is full.
TEST_F(WaitingBlocksTest, LeaveNoChangedOneInTheCache) {
    const GdalErrors errors("whole.tif");
    const char* const options[] = {"TILED=YES", "BLOCKXSIZE=64", "BLOCKYSIZE=64", nullptr};
    // 200 by 100 cells in blocks of 64 make 4 by 2 blocks, of which the right ones have 8 columns
    // and the lower ones 36 rows inside the raster.
    const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
        path("whole.tif").c_str(), 200, 100, 1, GDT_Byte, const_cast<char**>(options)));
    const OwnedPlane plane(200, 100, PT_U8), spot(3, 1, PT_U8);
    fill(plane.plane(), 7);
    plane.plane().mask.clear(199);
    const GIntBig before = GDALGetCacheUsed64();
    writePlanes(*file, 1, 0, 0, {&plane.plane(), 1}, errors);
    EXPECT_EQ(GDALGetCacheUsed64(), before);
    // A part of a block changes only this part.
    spot.plane().mask.clearAll();
    // The spot covers columns 10 to 12 of row 10 and is masked out. After it, the mask must be 0
    // at column 12 and still 255 at column 9.
    writePlanes(*file, 1, 10, 10, {&spot.plane(), 1}, errors);
    EXPECT_EQ(GDALGetCacheUsed64(), before);
    const auto at = [&](GDALRasterBand& band, int column, int row) {
        uint8_t cell = 0;
        readCells(*file, band, {column, row, 1, 1}, &cell, GDT_Byte, errors);
        return int{cell};
    };
    GDALRasterBand &band = *file->GetRasterBand(1), &mask = *band.GetMaskBand();
    for (const bool isWritten : {false, true}) {
        SCOPED_TRACE(isWritten);
        if (isWritten) writeWaitingBlocks(*file, errors);
        EXPECT_EQ(at(band, 199, 99), 7);
        EXPECT_EQ(at(band, 9, 10), 7);
        EXPECT_EQ(at(mask, 199, 0), 0);
        EXPECT_EQ(at(mask, 199, 99), 255);
        EXPECT_EQ(at(mask, 9, 10), 255);
        EXPECT_EQ(at(mask, 12, 10), 0);
    }
}

// Hosts that wrote row by row needed memory for the whole mask.
TEST_F(WaitingBlocksTest, GoWhenTheyAreComplete) {
    constexpr int side = 3000;
    RasterWriter writer(path("rows.tif"), formatNamed("TIFF"),
                        {.columns = side, .rows = side, .options = {"TILED=YES"}});
    const OwnedPlane row(side, 1, PT_U8);
    fill(row.plane(), 5);
    // One invalid pixel in each row makes a mask necessary, so that its blocks fill up row by row
    // too.
    row.plane().mask.clear(7);
    const GIntBig before = GDALGetCacheUsed64();
    for (int y = 0; y < side; ++y) writer.write(0, y, {&row.plane(), 1});
    EXPECT_EQ(GDALGetCacheUsed64(), before);
    // Asked before finish: for 9,000,000 pixels, more than 6,750,000 bytes must be on disk
    // already, so the blocks can't all wait for the end.
    EXPECT_GT(filesBytes(), side * side * 3 / 4);
    EXPECT_EQ(writer.finish()->info()->bands[0].validity, BandInfo::Validity::byMask);
}

// GDAL packs blocks in threads, and could read older cells that still wait.
TEST_F(WaitingBlocksTest, CellsCountThatWereWrittenLast) {
    constexpr int blocks = 12, side = 256;
    RasterWriter writer(path("twice.tif"), formatNamed("TIFF"),
                        {.columns = blocks * side,
                         .rows = blocks * side,
                         .options = {"COMPRESS=DEFLATE", "TILED=YES", "BLOCKXSIZE=256", "BLOCKYSIZE=256"}});
    const OwnedPlane noise(side, side, PT_U8), cell(1, 1, PT_U8);
    noise.plane().mask.setAll();
    fill(cell.plane(), 200);
    std::minstd_rand random(1);
    const auto write = [&](int x, int y, uint32_t least) {
        // Gives values from `least` to `least` + 31, so 0 to 31 for the old cells and 200 to 231
        // for the new ones, which still fit into a byte.
        std::generate_n(static_cast<uint8_t*>(noise.plane().pixels), side * side,
                        [&] { return static_cast<uint8_t>(least + random() % 32); });
        writer.write(x * side, y * side, {&noise.plane(), 1});
    };
    GDALSetCacheMax64(1 << 20);
    for (int y = 0; y < blocks - 1; ++y)
        for (int x = 0; x < blocks; ++x) {
            // Up to 4 blocks of the last row go first, which varies the work for the packing
            // threads: x = 1 gives 2, x = 3 gives 1. That row isn't read back.
            for (int others = x * 7 % 5; others > 0; --others) write(others, blocks - 1, 200);
            write(x, y, 0);
            write(x, y, 200);
            // A single cell changes only a part of the block, so the rest has to come from the
            // second write. If it came from the first, values below 32 would show up at the end.
            writer.write(x * side, y * side, {&cell.plane(), 1});
        }
    const auto written = writer.finish();
    const OwnedPlane all(blocks * side, (blocks - 1) * side, PT_U8);
    written->read(1, {0, 0, blocks * side, (blocks - 1) * side}, all.plane());
    EXPECT_GE(*std::min_element(static_cast<uint8_t*>(all.plane().pixels),
                                static_cast<uint8_t*>(all.plane().pixels) + all.plane().size()),
              200);
}

// Each brush stroke would pack its blocks again, and the file would grow.
TEST_F(WaitingBlocksTest, ArePackedOnceHoweverManyStrokesThereAre) {
    RasterWriter writer(path("a.tif"), formatNamed("TIFF"),
                        {.columns = 512, .rows = 512, .bands = 3, .options = {"COMPRESS=LZW", "TILED=YES"}});
    const OwnedPlanes noise(512, 512, 3, PT_U8);
    std::minstd_rand random(1);
    for (const Plane& plane : std::span<const Plane>(noise)) {
        fill(plane, 0);
        // Gives 0 to 2047, of which a pixel keeps the lowest 8 bits. LZW can hardly shrink such
        // noise.
        std::generate_n(static_cast<uint8_t*>(plane.pixels), plane.size(), [&] { return random() >> 20; });
    }
    writer.write(0, 0, noise);
    const auto source = writer.finish();
    const auto before = std::filesystem::file_size(path("a.tif"));
    const OwnedPlanes shown(512, 512, 3, PT_U8);
    // Stroke i starts at column 4 * i, row 500 - 5 * i, so the first ends at the lower edge and
    // the last starts at 396, 5. Neighbours overlap, and the same blocks change again and again.
    for (int i = 0; i < 100; ++i) {
        paint(*source, i * 4, 500 - i * 5, 12, i);
        source->read(1, {0, 0, 512, 512}, shown);
        EXPECT_EQ(static_cast<const uint8_t*>(shown[2].pixels)[(500 - i * 5) * 512 + i * 4], i);
    }
    // The reads have shown each stroke, yet the file hasn't grown for them.
    EXPECT_EQ(std::filesystem::file_size(path("a.tif")), before);
    source->flush();
    EXPECT_LT(std::filesystem::file_size(path("a.tif")), 2 * before);
}

// Hosts may have hundreds of changed rasters open.
TEST_F(WaitingBlocksTest, OfIdleFilesMakeRoomForOthers) {
    const auto make = [&](const char* name) {
        return RasterWriter(path(name), formatNamed("TIFF"), {.columns = 1024, .rows = 1024, .options = {"TILED=YES"}})
            .finish();
    };
    const auto idle = make("idle.tif"), active = make("active.tif");
    // Opens the file a second time, and so sees only what is in it, not what waits for the first
    // handle.
    const auto isInFile = [&](const char* name) {
        const DatasetHandle file(GDALDataset::Open(path(name).c_str()));
        uint8_t cell = 0;
        EXPECT_EQ(file->GetRasterBand(1)->RasterIO(GF_Read, 5, 5, 1, 1, &cell, 1, 1, GDT_Byte, 0, 0, nullptr), CE_None);
        return cell == 9;
    };
    paint(*idle, 0, 0, 1024, 1);
    idle->flush();
    GDALSetCacheMax64(1 << 20);
    paint(*idle, 5, 5, 100, 9);
    EXPECT_FALSE(isInFile("idle.tif"));
    // Visits 16 tiles twice, each time with 100 by 100 of their 256 by 256 cells, so none is
    // complete. With the idle one they make 17 blocks of 64 KB, more than 1 MB, and the idle one
    // is the oldest.
    for (int i = 0; i < 32; ++i) paint(*active, i % 4 * 256 + 5, i / 4 % 4 * 256 + 5, 100, 9);
    EXPECT_TRUE(isInFile("idle.tif"));
}

// GDAL computes such a mask from the pixels in the file.
TEST_F(WaitingBlocksTest, CountForOpacity) {
    const auto source = RasterWriter(path("a.tif"), formatNamed("TIFF"),
                                     {.columns = 64, .rows = 64, .bands = 4, .type = PT_U16, .hasAlpha = true})
                            .finish();
    const OwnedPlanes cells(8, 8, 4, PT_U16);
    for (const Plane& plane : std::span<const Plane>(cells)) fill(plane, 255);
    source->write(1, 8, 8, cells);
    const OwnedPlane shown(64, 64, PT_U16);
    source->read(1, {0, 0, 64, 64}, shown.plane());
    // Just the 8 by 8 pixels of the brush are opaque; the new file has alpha 0 around them.
    EXPECT_EQ(shown.plane().mask.countValid(), 64u);
}

// Accepts pixels, but fails to write them until there is room.
class FullDisk final : public GDALDataset {
public:
    FullDisk() {
        nRasterXSize = nRasterYSize = 8;
        eAccess = GA_Update;
        SetBand(1, new Band(*this));
    }
    // The registry knows the file by its address, so the entry has to go before the object does.
    ~FullDisk() override { forgetWaitingBlocks(*this); }
    bool isFull = true;

private:
    struct Band final : GDALRasterBand {
        explicit Band(FullDisk& file) : file(file) {
            poDS = &file;
            nBlockXSize = nBlockYSize = 4, eDataType = GDT_Byte, eAccess = GA_Update;
        }
        CPLErr IReadBlock(int, int, void*) override { return CE_None; }
        CPLErr IWriteBlock(int, int, void*) override { return file.isFull ? CE_Failure : CE_None; }
        FullDisk& file;
    };
};

TEST_F(WaitingBlocksTest, StayIfTheyCannotBeWritten) {
    FullDisk file;
    const GdalErrors errors("a.tif");
    const uint8_t row[8] = {};
    // One row reaches two blocks of 4 by 4 and gives each 4 of its 16 cells, so both are
    // incomplete and wait.
    putCells(file, *file.GetRasterBand(1), {0, 0, 8, 1}, row, GDT_Byte, errors);
    EXPECT_THROW(writeWaitingBlocks(file, errors), Failure);
    // A second failure shows that the first one didn't drop the blocks, as a file without any
    // would give true.
    EXPECT_FALSE(writeWaitingBlocks(file));
    file.isFull = false;
    EXPECT_TRUE(writeWaitingBlocks(file));
}

// Blocks hold all bands, and large mosaics often lack those without pixels.
TEST_F(WaitingBlocksTest, KeepHolesOfOtherBands) {
    constexpr const char* path = "/vsimem/holes.tif";
    const GdalErrors errors(path);
    const char* const options[] = {"INTERLEAVE=PIXEL", "SPARSE_OK=YES", nullptr};
    DatasetHandle file(
        GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path, 4, 4, 3, GDT_Byte, const_cast<char**>(options)));
    ASSERT_EQ(file->GetRasterBand(1)->SetNoDataValue(7), CE_None);
    const OwnedPlane cell(1, 1, PT_U8);
    cell.plane().mask.setAll();
    // Only band 2 gets a cell, so the others have to be loaded before the block is written.
    // Missing cells read as NoData, and must not turn into 0.
    writePlanes(*file, 2, 0, 0, {&cell.plane(), 1}, errors);
    file.reset();
    file.reset(GDALDataset::Open(path));
    uint8_t cells[3] = {};
    EXPECT_EQ(file->RasterIO(GF_Read, 1, 0, 1, 1, cells, 1, 1, GDT_Byte, 3, nullptr, 0, 0, 0, nullptr), CE_None);
    EXPECT_EQ(std::vector(cells, cells + 3), std::vector<uint8_t>(3, 7));
    file.reset();
    VSIUnlink(path);
}

TEST_F(WaitingBlocksTest, CopiesToImagineFilesWaitForNoRoom) {
    RasterWriter writer(path("from.tif"), formatNamed("TIFF"), {.columns = 3000, .rows = 3000});
    const OwnedPlane plane(3000, 3000, PT_U8);
    plane.plane().mask.setAll();
    writer.write(0, 0, {&plane.plane(), 1});
    const auto from = writer.finish();
    int steps = 0;
    CopyOptions options;
    options.progress = [&](double) {
        EXPECT_FALSE(GDALRasterBlock::FlushCacheBlock(TRUE));  // finds no changed block
        // True lets the copy go on. The count makes sure that the check above ran at all.
        return ++steps > 0;
    };
    saveRaster(*from, path("to.img"), formatNamed("IMAGINE Image"), options);
    EXPECT_GT(steps, 0);
}

// While GDAL copied the mask, threads that made room in the cache disturbed those that packed it: copies crashed, or never
// ended.
TEST_F(WaitingBlocksTest, CopiesOfMaskedFilesDoNotDisturbEachOther) {
    constexpr int side = 700;
    const OwnedPlane plane(side, side, PT_U8);
    std::minstd_rand random(1);
    std::generate_n(static_cast<uint8_t*>(plane.plane().pixels), side * side, [&] { return random() >> 20; });
    plane.plane().mask.setAll();
    // Takes out 70,000 of the 490,000 pixels, evenly spread, so that the mask has both values
    // everywhere.
    for (size_t i = 0; i < plane.plane().size(); i += 7) plane.plane().mask.clear(i);
    RasterWriter writer(path("from.tif"), formatNamed("TIFF"), {.columns = side, .rows = side});
    writer.write(0, 0, {&plane.plane(), 1});
    const auto from = writer.finish();
    GDALSetCacheMax64(1 << 20);
    // Six threads add to it. The block below ends by joining them all, before the sum is checked.
    std::atomic<int> wrong = 0;
    {
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 6; ++thread)
            threads.emplace_back([&, thread] {
                for (int i = 0; i < 20; ++i) {
                    // Gives 120 different names, so that the threads share the source and GDAL's
                    // cache, but no target.
                    const std::string name = path(std::to_string(thread) + "_" + std::to_string(i) + ".tif");
                    const auto made = saveRaster(*from, name, formatNamed("TIFF"), {.options = {"COMPRESS=DEFLATE"}});
                    const OwnedPlane copy(side, side, PT_U8);
                    made->read(1, {0, 0, side, side}, copy.plane());
                    wrong += copy.plane().mask.countValid() != plane.plane().mask.countValid();
                }
            });
    }
    EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace vexa
