/*
 * Checks what writing and copying rasters leaves in GDAL's block cache, and that cells and masks
 * still arrive in the files. Planes of bytes go through writePlanes or a RasterWriter, and two
 * tests then copy the finished raster with saveRaster. The cache and its limit belong to the whole
 * process, so use is compared with a value taken before, and a lowered limit is put back at the
 * end of the test. Random cells come from a fixed seed, which makes each run write the same ones.
 */
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/gdal_gaps/block_writes.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/window_write.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <random>
#include <thread>

namespace vexa {
namespace {

struct BlockWritesTest : TestFolder {};

// Each thread that needs room would look through these blocks.
TEST_F(BlockWritesTest, LeaveNothingInTheCache) {
    setUpGdal();
    const GdalErrors errors("whole.tif");
    // 200 x 100 cells make 4 x 2 tiles, and those at the right and lower edges are only partly
    // filled: the last one holds columns 192 to 199 and rows 64 to 99.
    const char* const options[] = {"TILED=YES", "BLOCKXSIZE=64", "BLOCKYSIZE=64", nullptr};
    const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
        path("whole.tif").c_str(), 200, 100, 1, GDT_Byte, const_cast<char**>(options)));
    const OwnedPlane plane(200, 100, PT_U8);
    std::fill_n(static_cast<uint8_t*>(plane.plane().pixels), 200 * 100, uint8_t{7});
    plane.plane().mask.setAll();
    // The mask is indexed row by row, so 199 is the last column of row 0.
    plane.plane().mask.clear(199);
    const GIntBig before = GDALGetCacheUsed64();
    writePlanes(*file, 1, 0, 0, {&plane.plane(), 1}, errors);
    EXPECT_EQ(GDALGetCacheUsed64(), before);
    // A part of a block changes only this part.
    const OwnedPlane spot(3, 1, PT_U8);
    // Clears columns 10 to 12 of row 10, well inside the first tile. Column 9 must keep its 7 and
    // its mask of 255, so the rest of the tile has to survive the write.
    spot.plane().mask.clearAll();
    writePlanes(*file, 1, 10, 10, {&spot.plane(), 1}, errors);
    const auto at = [&](GDALRasterBand& band, int column, int row) {
        uint8_t cell = 0;
        EXPECT_EQ(band.RasterIO(GF_Read, column, row, 1, 1, &cell, 1, 1, GDT_Byte, 0, 0, nullptr), CE_None);
        return int{cell};
    };
    GDALRasterBand &band = *file->GetRasterBand(1), &mask = *band.GetMaskBand();
    EXPECT_EQ(at(band, 199, 99), 7);
    EXPECT_EQ(at(band, 9, 10), 7);
    EXPECT_EQ(at(mask, 199, 0), 0);
    EXPECT_EQ(at(mask, 199, 99), 255);
    EXPECT_EQ(at(mask, 9, 10), 255);
    EXPECT_EQ(at(mask, 12, 10), 0);
}

// Hosts that wrote row by row needed memory for the whole mask.
TEST_F(BlockWritesTest, CompleteBlocksOfMasksLeaveTheCache) {
    // The mask alone has 9,000,000 cells, more than twice the 4,194,304 bytes allowed here.
    constexpr int side = 3000, mostBytes = 4 << 20;
    RasterWriter writer(path("rows.tif"), formatNamed("TIFF"), {.columns = side, .rows = side});
    const OwnedPlane row(side, 1, PT_U8);
    row.plane().mask.setAll();
    row.plane().mask.clear(7);
    const GIntBig room = GDALGetCacheMax64(), before = GDALGetCacheUsed64();
    // Counted from the present use, so blocks left by earlier tests don't reduce the room.
    GDALSetCacheMax64(before + mostBytes);
    for (int y = 0; y < side; ++y) writer.write(0, y, {&row.plane(), 1});
    // GDAL by itself makes room only when the limit is reached. Staying below two thirds of it,
    // 2,796,202 bytes, shows that finished blocks were written earlier.
    EXPECT_LT(GDALGetCacheUsed64() - before, mostBytes * 2 / 3);
    GDALSetCacheMax64(room);
    EXPECT_EQ(writer.finish()->info()->bands[0].validity, BandInfo::Validity::byMask);
}

// GDAL packs blocks in threads, and could read older cells that still wait.
TEST_F(BlockWritesTest, CellsCountThatWereWrittenLast) {
    constexpr int blocks = 12, side = 256;
    RasterWriter writer(path("twice.tif"), formatNamed("TIFF"),
                        {.columns = blocks * side,
                         .rows = blocks * side,
                         .options = {"COMPRESS=DEFLATE", "TILED=YES", "BLOCKXSIZE=256", "BLOCKYSIZE=256"}});
    const OwnedPlane noise(side, side, PT_U8), cell(1, 1, PT_U8);
    noise.plane().mask.setAll();
    cell.plane().mask.setAll();
    *static_cast<uint8_t*>(cell.plane().pixels) = 200;
    std::minstd_rand random(1);
    // Gives cells from `least` to `least` + 31. First writes have 0 to 31 and later ones 200 to
    // 231, so one stale cell is enough to lower the minimum.
    const auto write = [&](int x, int y, uint32_t least) {
        std::generate_n(static_cast<uint8_t*>(noise.plane().pixels), side * side,
                        [&] { return static_cast<uint8_t>(least + random() % 32); });
        writer.write(x * side, y * side, {&noise.plane(), 1});
    };
    for (int y = 0; y < blocks - 1; ++y)
        for (int x = 0; x < blocks; ++x) {
            // Puts 0 to 4 other blocks, depending on x, between the repeated writes, so that these
            // meet GDAL's threads at varying moments. They go to the last row of blocks, which
            // isn't compared.
            for (int others = x * 7 % 5; others > 0; --others) write(others, blocks - 1, 200);
            write(x, y, 0);
            write(x, y, 200);
            // A single cell changes only part of the block, whose other cells must come from the
            // second write, not the first.
            writer.write(x * side, y * side, {&cell.plane(), 1});
        }
    const auto written = writer.finish();
    // Leaves out the last row of blocks, where most were never written.
    const OwnedPlane all(blocks * side, (blocks - 1) * side, PT_U8);
    written->read(1, {0, 0, blocks * side, (blocks - 1) * side}, all.plane());
    EXPECT_GE(*std::min_element(static_cast<uint8_t*>(all.plane().pixels),
                                static_cast<uint8_t*>(all.plane().pixels) + all.plane().size()),
              200);
}

TEST_F(BlockWritesTest, CopiesToImagineFilesWaitForNoRoom) {
    const NewRaster shape{.columns = 3000, .rows = 3000};
    RasterWriter writer(path("from.tif"), formatNamed("TIFF"), shape);
    const OwnedPlane plane(3000, 3000, PT_U8);
    plane.plane().mask.setAll();
    writer.write(0, 0, {&plane.plane(), 1});
    const auto from = writer.finish();
    int steps = 0;
    CopyOptions options;
    options.progress = [&](double) {
        EXPECT_FALSE(GDALRasterBlock::FlushCacheBlock(TRUE));  // finds no changed block
        // Always true, so the copy goes on.
        return ++steps > 0;
    };
    saveRaster(*from, path("to.img"), formatNamed("IMAGINE Image"), options);
    // Without any step, the check within the callback would never have run.
    EXPECT_GT(steps, 0);
}

// While GDAL copied the mask, threads that made room in the cache disturbed those that packed it: copies crashed, or never
// ended.
TEST_F(BlockWritesTest, CopiesOfMaskedFilesDoNotDisturbEachOther) {
    constexpr int side = 700;
    const OwnedPlane plane(side, side, PT_U8);
    std::minstd_rand random(1);
    std::generate_n(static_cast<uint8_t*>(plane.plane().pixels), side * side, [&] { return random() >> 20; });
    plane.plane().mask.setAll();
    // 700 is a multiple of 7, so this clears every seventh column: 70,000 cells, which leaves
    // 420,000 valid.
    for (size_t i = 0; i < plane.plane().size(); i += 7) plane.plane().mask.clear(i);
    RasterWriter writer(path("from.tif"), formatNamed("TIFF"), {.columns = side, .rows = side});
    writer.write(0, 0, {&plane.plane(), 1});
    const auto from = writer.finish();
    const GIntBig room = GDALGetCacheMax64();
    // One copy has 490,000 bytes of pixels and as many of mask, which nearly fills this 1 MiB. Six
    // at once must push out each other's blocks.
    GDALSetCacheMax64(1 << 20);
    std::atomic<int> wrong = 0;
    {
        // The threads are joined where this scope ends, before the limit is restored and `wrong`
        // is read.
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 6; ++thread)
            threads.emplace_back([&, thread] {
                for (int i = 0; i < 20; ++i) {
                    const std::string name = path(std::to_string(thread) + "_" + std::to_string(i) + ".tif");
                    const auto made = saveRaster(*from, name, formatNamed("TIFF"), {.options = {"COMPRESS=DEFLATE"}});
                    const OwnedPlane copy(side, side, PT_U8);
                    made->read(1, {0, 0, side, side}, copy.plane());
                    wrong += copy.plane().mask.countValid() != plane.plane().mask.countValid();
                }
            });
    }
    GDALSetCacheMax64(room);
    EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace vexa
