/*
 * Checks a block store directly and through RasterSource, down to the files on disk. The fixture
 * gives each test an empty path and a raster of 100 x 70 cells in blocks of 32 x 32, which makes 4
 * columns and 3 rows of blocks, each in a file of its own. Two tests fork, so that separate
 * processes work on the same files. Bands count from 1, block columns and rows from 0.
 */
#include "platform/raster_store/block_store.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/raster_store/raster_source.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>

using namespace vexa;

namespace {

// Memory for one plane, whose pixels start as 0 and valid, since all bits of the mask are set. The
// plane points into the two vectors: a copy would still point into the original, and growing the
// values would leave it dangling.
struct Pixels {
    Pixels(int32_t width, int32_t height, rstPixelType type = PT_U16)
        : values(static_cast<size_t>(width) * height),
          bits(BitMask::bytesFor(values.size()) + 8, 0xFF),
          plane{values.data(), {bits.data(), values.size()}, width, height, type} {}
    std::vector<uint16_t> values;
    std::vector<uint8_t> bits;
    Plane plane;
};

class BlockStoreTest : public testing::Test {
protected:
    void SetUp() override { std::filesystem::remove_all(path); }
    void TearDown() override { std::filesystem::remove_all(path); }
    BlockStore make(std::optional<double> noData = {}) {
        return BlockStore::create(
            path,
            {.columns = 100, .rows = 70, .type = PT_U16, .blockWidth = 32, .blockHeight = 32, .noData = {noData}});
    }
    const std::string path = testing::TempDir() + "blocks_" + std::to_string(::getpid()) + ".crf";
};

// Differs for every cell, as x stays below 100, and is never 0, with which Pixels starts. The
// largest is 1 + 99 + 6900 = 7000, which fits into 16 bits.
uint16_t valueAt(int x, int y) { return static_cast<uint16_t>(1 + x + 100 * y); }

}  // namespace

TEST_F(BlockStoreTest, IsOpenToTheSamePeopleWhoeverFillsIt) {
    const BlockStore store = make();
    std::filesystem::permissions(path, std::filesystem::perms{0770});
    // This mask takes all rights from the group, yet the new folders and files must get those of
    // the store's folder.
    const mode_t usual = ::umask(077);
    const Pixels pixels(100, 70);
    RasterSource::open(path)->write(1, 0, 0, pixels.plane);
    ::umask(usual);
    int files = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(path + "/1")) {
        EXPECT_EQ(entry.status().permissions(), std::filesystem::perms{entry.is_directory() ? 0770u : 0660u}) << entry;
        files += !entry.is_directory();
    }
    EXPECT_EQ(files, 12);
}

// Tests the whole path from an open raster to its files. Windows of 7 x 5 cells cross the edges of blocks, so every
// block has many writers.
TEST_F(BlockStoreTest, KeepsWhatEightProcessesWriteAtOnce) {
    make();
    std::vector<pid_t> writers;
    for (int writer = 0; writer < 8; ++writer)
        if (const pid_t child = ::fork(); child) writers.push_back(child);
        else {
            // The child must end with _exit. Back in the loop it would fork more writers, and its
            // TearDown would delete the store of the others. An exception becomes exit code 1,
            // which the parent sees.
            try {
                const auto raster = RasterSource::open(path);
                int turn = 0;
                forEachTile(100, 70, 7, 5, [&](int x, int y, int width, int height) {
                    // All processes walk over the same windows and each writes every eighth, so
                    // successive windows come from different processes.
                    if (turn++ % 8 != writer) return;
                    Pixels window(width, height);
                    for (int j = 0; j < height; ++j)
                        for (int i = 0; i < width; ++i)
                            window.values[static_cast<size_t>(j) * width + i] = valueAt(x + i, y + j);
                    raster->write(1, x, y, window.plane);
                });
                raster->flush();
            } catch (...) {
                ::_exit(1);
            }
            ::_exit(0);
        }
    for (const pid_t writer : writers) {
        int status = 0;
        ::waitpid(writer, &status, 0);
        EXPECT_EQ(status, 0);
    }

    Pixels all(100, 70);
    RasterSource::open(path)->read(1, {0, 0, 100, 70}, all.plane);
    EXPECT_TRUE(all.plane.mask.allValid());
    int wrong = 0;
    for (int i = 0; i < 100 * 70; ++i) wrong += all.values[static_cast<size_t>(i)] != valueAt(i % 100, i / 100);
    EXPECT_EQ(wrong, 0);
}

TEST_F(BlockStoreTest, AKilledWriterLeavesWholeBlocks) {
    make();
    // The child overwrites the raster until it is killed. The parent first waits for the block in
    // row 2 and column 3, the last corner, then a little longer so that later turns are under way.
    const pid_t writer = ::fork();
    if (!writer) {
        BlockStore store = BlockStore::open(path);
        Pixels window(100, 70);
        for (uint16_t turn = 1;; ++turn) {
            std::fill(window.values.begin(), window.values.end(), turn);
            store.write(1, 0, 0, window.plane);
        }
    }
    while (!fileExists(path + "/1/2/3")) ::usleep(100);
    ::usleep(20000);
    ::kill(writer, SIGKILL);
    ::waitpid(writer, nullptr, 0);

    BlockStore store = BlockStore::open(path);
    Pixels block(32, 32);
    for (int i = 0; i < 12; ++i) {
        ASSERT_TRUE(store.read(1, i % 4, i / 4, block.plane));
        // A turn fills all cells with one number, so two numbers would mean that a block mixes
        // turns. Cell (3, 5) is the last one of the corner block inside the raster, which has 100
        // - 96 = 4 columns and 70 - 64 = 6 rows there.
        EXPECT_EQ(block.values[0], block.values[3 + 5 * 32]);
    }
    store.write(1, 0, 0, Pixels(100, 70).plane);  // checks that no lock remains
}

TEST_F(BlockStoreTest, KeepsValidityWithAndWithoutAValueForIt) {
    for (const std::optional<double> noData : {std::optional<double>(), std::optional(9.0)}) {
        std::filesystem::remove_all(path);
        BlockStore store = make(noData);
        Pixels block(32, 32);
        EXPECT_FALSE(store.read(1, 0, 0, block.plane));
        EXPECT_FALSE(block.plane.mask.anyValid());

        Pixels window(3, 1);
        // Three values fit into the vector as it is, so the plane's pointer stays valid. They go
        // to the cells (2, 1) to (4, 1).
        window.values = {5, 6, 7};
        window.plane.mask.clear(1);
        store.write(1, 2, 1, window.plane);
        store.read(1, 0, 0, block.plane);
        EXPECT_EQ(block.plane.mask.countValid(), 2u);
        EXPECT_EQ(block.values[32 + 4], 7);
        // This is the invalid cell (3, 1). Its 6 survives if only the mask tells validity,
        // otherwise the 9 takes its place.
        EXPECT_EQ(block.values[32 + 3], noData ? 9 : 6);
    }
}

TEST_F(BlockStoreTest, RefusesWhatIsDamagedOrOutside) {
    BlockStore store = make();
    EXPECT_THROW(store.write(1, 90, 0, Pixels(20, 1).plane), Failure);
    EXPECT_THROW(make(), Failure);  // it exists
    store.write(1, 0, 0, Pixels(100, 70).plane);
    Pixels block(32, 32);
    // The escapes end before z and g, which aren't hexadecimal digits. A letter from a to f would
    // become part of the number.
    for (const char* content : {"", "\x02", "\x01zz", "\x02garbage that was never packed"}) {
        replaceFile(path + "/1/0/0", content);
        EXPECT_THROW(store.read(1, 0, 0, block.plane), Failure) << content;
    }
}
