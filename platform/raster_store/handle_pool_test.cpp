// Packed files read while others are written: GDAL keeps the blocks of all of them in one place, and packs and unpacks them
// by the same few threads.
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/test_folder.h"

#include <functional>
#include <thread>

namespace vexa {
namespace {

constexpr int32_t size = 2048, rows = 512;  // of a raster, and of the parts that it is read in

class ManyJobs : public TestFolder {
protected:
    using Change = std::function<void(int32_t row, const Plane& plane)>;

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
    static void noise(int32_t row, const Plane& plane) {
        auto value = static_cast<uint32_t>(row);
        plane.valid.setAll();
        for (size_t i = 0; i < plane.size(); ++i)
            static_cast<uint8_t*>(plane.pixels)[i] = static_cast<uint8_t>((value = value * 1664525 + 1013904223) >> 28);
    }

    // Each thread has its own files, as the jobs of a batch do.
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
            read(row, plane);
            edited->write(1, 0, row, plane);
            edited->read(1, {100, 100, size - 200, size - 200}, OwnedPlane(size - 200, size - 200, PT_U8).plane());
        });
        edited->flush();
        saveRaster(*source, path("saved" + own + ".tif"), formatNamed("TIFF"), {.options = {"COMPRESS=LZW"}});
        source->buildPyramids(Resampling::bilinear);
    }
};

TEST_F(ManyJobs, DoNotWaitForEachOtherForEver) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe";  // a process that was forked off would have no such threads
    const auto work = [&] {
        ::alarm(60);
        setUpGdal();
        GDALSetCacheMax64(4 << 20);
        std::vector<std::thread> threads;
        for (int i = 0; i < 6; ++i) threads.emplace_back([&, i] { workOnOne(i); });
        for (std::thread& thread : threads) thread.join();
        TearDown();
        ::_exit(0);
    };
    EXPECT_EXIT(work(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace vexa
