// Compressed files are read while others are written. All of them share GDAL's block cache and its few threads.
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/test_folder.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <functional>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace vexa {
namespace {

// Four parts make up the raster. One band takes 4 MiB as bytes and one part 1 MiB, which is what
// the cache sizes in the tests below are measured against.
constexpr int32_t size = 2048, rows = 512;  // size of the raster, and rows of the parts that are read

// The threads run in the child process of a death test, so a failure has to show in its exit code:
// 0 after all threads have ended, 1 when pixels differ.
class ManyJobs : public TestFolder {
protected:
    using Change = std::function<void(int32_t row, const Plane& plane)>;

    // Calls the work for rows 0, 512, 1024 and 1536 with the same plane. It still holds the
    // previous part unless the work fills it.
    static void forEachPart(const Change& work) {
        const OwnedPlane owned(size, rows, PT_U8);
        for (int32_t row = 0; row < size; row += rows) work(row, owned.plane());
    }
    void make(const std::string& name, const Change& fill) const {
        RasterWriter writer(path(name), formatNamed("TIFF"),
                            {.columns = size, .rows = size, .hasHoles = false, .options = {"COMPRESS=DEFLATE"}}, true);
        forEachPart([&](int32_t row, const Plane& plane) {
            fill(row, plane);
            writer.write(0, row, {&plane, 1});
        });
        writer.finish();
    }
    // The same row gives the same pixels, so a part can be recognised when it is read back. The
    // unsigned product wraps around, and the top four bits give values from 0 to 15.
    static void noise(int32_t row, const Plane& plane) {
        auto value = static_cast<uint32_t>(row);
        plane.mask.setAll();
        for (size_t i = 0; i < plane.size(); ++i)
            static_cast<uint8_t*>(plane.pixels)[i] = static_cast<uint8_t>((value = value * 1664525 + 1013904223) >> 28);
    }

    // Each thread has files of its own, like the jobs of a batch.
    void workOnOne(int thread) const {
        const std::string own = std::to_string(thread);
        make("source" + own + ".tif", noise);
        make("edited" + own + ".tif", noise);
        const auto source = RasterSource::open(path("source" + own + ".tif")),
                   edited = RasterSource::open(path("edited" + own + ".tif"));
        const auto read = [&](int32_t row, const Plane& plane) {
            source->read(1, {0, static_cast<double>(row), size, rows}, plane);
        };
        make("copy" + own + ".tif", read);
        forEachPart([&](int32_t row, const Plane& plane) {
            // The part is written and then read back within a larger window, before any flush.
            // That window covers cells 100 to 1947 both ways, so it touches all four parts, also
            // those not yet rewritten.
            read(row, plane);
            edited->write(1, 0, row, plane);
            edited->read(1, {100, 100, size - 200, size - 200}, OwnedPlane(size - 200, size - 200, PT_U8).plane());
        });
        edited->flush();
        saveRaster(*source, path("saved" + own + ".tif"), formatNamed("TIFF"), {.options = {"COMPRESS=LZW"}});
        source->buildPyramids(Resampling::bilinear);
    }
    // A thread that needs room in GDAL's cache writes blocks of other threads, which may be reading them at that time.
    void readWhatIsBeingWritten(int thread) const {
        const std::string name = "edited" + std::to_string(thread) + ".tif";
        make(name, noise);
        const auto edited = RasterSource::open(path(name));
        const OwnedPlane all(size, size, PT_U8);
        for (int32_t turn = 1; turn < 3; ++turn)
            forEachPart([&](int32_t row, const Plane& plane) {
                // The turn shifts the seed: row 512 was made from 512 and now gets 513, then 514.
                // An old block is therefore noticed.
                noise(row + turn, plane);
                edited->write(1, 0, row, plane);
                edited->read(1, {0, 0, size, size}, all.plane());
                // Both planes are 2048 wide, so the part is one run of bytes in the large plane. A
                // failed expectation in a thread of the child wouldn't reach the parent, but an
                // exit code does.
                if (std::memcmp(&all.plane().as<uint8_t>().at(0, row), plane.pixels, plane.size()) != 0) ::_exit(1);
            });
    }
    // Reads one band of an uncompressed file that GDAL's cache can't hold. GDAL then leaves the other bands aside.
    void readOneOfManyBands() const {
        RasterWriter(path("bands.tif"), formatNamed("TIFF"),
                     {.columns = size, .rows = size, .bands = 3, .hasHoles = false, .options = {"INTERLEAVE=PIXEL"}})
            .finish();
        const auto edited = RasterSource::open(path("bands.tif"));
        const OwnedPlane written(size, rows, PT_U8), found(size, size, PT_U8);
        // Another seed in each turn tells the new pixels from those of the turn before. Only band
        // 2 is written, and only its first 512 rows are compared.
        for (int32_t turn = 0; turn < 60; ++turn) {
            noise(turn, written.plane());
            edited->write(2, 0, 0, written.plane());
            edited->read(2, {0, 0, size, size}, found.plane());
            if (std::memcmp(found.plane().pixels, written.plane().pixels, written.plane().size()) != 0) ::_exit(1);
        }
    }
    // A file with many small blocks has a long header. GDAL reads it again when it first looks for a mask.
    void makeLongHeaders() const {
        const OwnedPlane part(size, rows, PT_U8), found(size, rows, PT_U8);
        for (int32_t turn = 0; turn < 3; ++turn) {
            noise(turn, part.plane());
            // Blocks of 16 x 16 make 128 x 128 = 16384 entries in the header. Only the first 512
            // rows are written, which is 4096 blocks; the others may be left out of the file.
            const std::vector<std::string> options{"COMPRESS=LZW", "SPARSE_OK=TRUE", "TILED=YES", "BLOCKXSIZE=16",
                                                   "BLOCKYSIZE=16"};
            RasterWriter writer(path("new.tif"), formatNamed("TIFF"),
                                {.columns = size, .rows = size, .hasHoles = false, .options = options}, true);
            writer.write(0, 0, {&part.plane(), 1});
            writer.finish()->read(1, {0, 0, size, rows}, found.plane());
            if (std::memcmp(found.plane().pixels, part.plane().pixels, part.plane().size()) != 0) ::_exit(1);
        }
    }
    // Ends the process, so it must be called inside EXPECT_EXIT. If the threads wait for each
    // other for ever, the alarm kills the child after 60 seconds and the test fails instead of
    // hanging.
    void workTogether(int64_t room, const std::function<void(int thread)>& work) {
        ::alarm(60);
        setUpGdal();
        GDALSetCacheMax64(room);
        std::vector<std::thread> threads;
        for (int i = 0; i < 6; ++i) threads.emplace_back(work, i);
        for (std::thread& thread : threads) thread.join();
        // Called by hand, because _exit() leaves without returning to the test framework.
        TearDown();
        ::_exit(0);
    }
};

TEST_F(ManyJobs, DoNotWaitForEachOtherForEver) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe";  // a forked process would have no threads of GDAL
    EXPECT_EXIT(workTogether(4 << 20, [&](int thread) { workOnOne(thread); }), testing::ExitedWithCode(0), "");
}

TEST_F(ManyJobs, KeepTheirHeadersWhole) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    std::atomic<bool> isOver = false;
    const auto work = [&](int thread) {
        // Thread 0 ends the test for the others: they read until it sets the flag.
        if (thread == 0) return makeLongHeaders(), void(isOver = true);
        const auto source = RasterSource::open(path("read.tif"));
        const OwnedPlane part(100, 100, PT_U8);
        // The column goes round in seven steps, from 10 to 1546: turn 6 gives 1536 + 10, turn 7
        // starts again at 10. The window thus stays inside the raster, and the threads start at
        // different columns.
        for (int32_t turn = thread; !isOver; ++turn)
            source->read(1, {turn * 256 % 1792 + 10.0, 20, 100, 100}, part.plane());
    };
    // The file is made within the statement, so only the child makes it. The cache of 200 KiB
    // holds less than one part, so blocks are pushed out all the time.
    EXPECT_EXIT((make("read.tif", noise), workTogether(200 << 10, work)), testing::ExitedWithCode(0), "");
}

TEST_F(ManyJobs, ReadWhatIsBeingWritten) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    const auto work = [&] {
        CPLSetConfigOption("GDAL_DEBUG_BLOCK_CACHE", "YES");
        // The pause keeps a block out of the cache before it has reached the file. Another thread
        // then has time to ask for it, which would otherwise happen rarely.
        CPLSetConfigOption("GDAL_RB_INTERNALIZE_SLEEP_AFTER_DETACH_BEFORE_WRITE", "0.001");  // seconds
        workTogether(1 << 20, [&](int thread) { readWhatIsBeingWritten(thread); });
    };
    EXPECT_EXIT(work(), testing::ExitedWithCode(0), "");
}

TEST_F(ManyJobs, ReadOneBandOfWhatIsBeingWritten) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    std::atomic<bool> isOver = false;
    const auto work = [&](int thread) {
        // Only threads 0 and 1 have work here; the other four return at once.
        if (thread == 0) return readOneOfManyBands(), void(isOver = true);
        // Writes single blocks of the other thread, as GDAL does when it needs room.
        for (; thread == 1 && !isOver; std::this_thread::sleep_for(std::chrono::microseconds(300)))
            GDALFlushCacheBlock();
    };
    const auto slowly = [&] {
        CPLSetConfigOption("GDAL_DEBUG_BLOCK_CACHE", "YES");
        CPLSetConfigOption("GDAL_RB_FLUSHBLOCK_SLEEP_AFTER_RB_LOCK", "0.003");  // seconds
        // The three bands take 12 MiB, three times the room in the cache.
        workTogether(4 << 20, work);
    };
    EXPECT_EXIT(slowly(), testing::ExitedWithCode(0), "");
}

TEST_F(ManyJobs, ManyRastersWithPyramidsNeedFewOpenFiles) {
    make("0.tif", noise);
    RasterSource::open(path("0.tif"))->buildPyramids();
    rlimit files{};
    ::getrlimit(RLIMIT_NOFILE, &files);
    // The lowest free descriptor shows how many are already taken. If it is 10, the limit becomes
    // 70, which leaves 10 to 69 for new files. The 60 rasters have 120 files with their pyramids.
    const int firstFree = ::dup(0);
    ::close(firstFree);
    const rlimit fewFiles{static_cast<rlim_t>(firstFree) + 60, files.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &fewFiles);
    // Keeps all rasters alive, so that no file is closed merely because its source is gone.
    std::vector<std::shared_ptr<RasterSource>> sources;
    const auto openAll = [&] {
        for (int i = 1; i <= 60; ++i) {
            // Links give each raster a name and a pyramid of its own without computing them again.
            for (const char* end : {".tif", ".tif.ovr"})
                std::filesystem::create_hard_link(path("0") + end, path(std::to_string(i)) + end);
            sources.push_back(RasterSource::open(path(std::to_string(i) + ".tif")));
            sources.back()->read(1, {0, 0, size, size}, OwnedPlane(64, 64, PT_U8).plane());
        }
    };
    // An exception is caught here, so the old limit, which holds for the whole process, is
    // restored in any case.
    EXPECT_NO_THROW(openAll());
    ::setrlimit(RLIMIT_NOFILE, &files);
}

}  // namespace
}  // namespace vexa
