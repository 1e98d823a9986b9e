// Rasters of several files come to their place by renames, and each of them may fail. Whichever does, one whole raster can
// be read afterwards, the old or the new, and the same can be done again.
#include "platform/com/error.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/test_folder.h"

#include <cerrno>
#include <fcntl.h>
#include <functional>
#include <sys/syscall.h>

namespace {

int renamesLeft = -1;  // until one fails; below 0 none does

bool failsNow() { return renamesLeft >= 0 && renamesLeft-- == 0; }

}  // namespace

// In place of those of the C library, for all that this program calls.
extern "C" int renameat2(int fromFolder, const char* from, int toFolder, const char* to, unsigned flags) noexcept {
    if (failsNow()) return errno = EIO, -1;
    return static_cast<int>(::syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags));
}
extern "C" int rename(const char* from, const char* to) noexcept {
    return ::renameat2(AT_FDCWD, from, AT_FDCWD, to, 0);
}

namespace vexa {
namespace {

class FailingRename : public TestFolder {
protected:
    // The place tells which companion it is read with.
    void make(const std::string& name, uint8_t value) {
        NewRaster shape{.columns = 30, .rows = 20, .transform = std::array<double, 6>{value * 100.0, 1, 0, 0, 0, -1}};
        RasterWriter writer(path(name), formatNamed("ENVI"), shape);
        writer.write(0, 0, std::array{filled(value).plane()});
        writer.finish();
    }
    static OwnedPlane filled(uint8_t value) {
        OwnedPlane plane(30, 20, PT_U8);
        plane.plane().valid.setAll();
        std::fill_n(plane.plane().as<uint8_t>().pixels, 600, value);
        return plane;
    }
    // The value of all pixels, when the place is the one that belongs to them.
    int valueIn(const std::string& name) const {
        const auto source = RasterSource::open(path(name));
        const OwnedPlane plane(30, 20, PT_U8);
        source->read(1, {0, 0, 30, 20}, plane.plane());
        const uint8_t* pixels = plane.plane().as<uint8_t>().pixels;
        const bool same = std::all_of(pixels, pixels + 600, [&](uint8_t pixel) { return pixel == pixels[0]; });
        return same && source->info()->transform && (*source->info()->transform)[0] == pixels[0] * 100.0 ? pixels[0]
                                                                                                         : -1;
    }
};

TEST_F(FailingRename, LeavesOneWholeRaster) {
    struct Case {
        const char* name;
        std::function<void()> work;
        const char* result;  // where the new raster stands
    };
    const std::vector<Case> cases{
        {"save over",
         [&] {
             saveRaster(*RasterSource::open(path("new.dat")), path("old.dat"), formatNamed("ENVI"), {.replace = true});
         },
         "old.dat"},
        {"save", [&] { saveRaster(*RasterSource::open(path("new.dat")), path("x.dat"), formatNamed("ENVI")); },
         "x.dat"},
        {"copy", [&] { copyRasterFiles(path("new.dat"), path("x.dat")); }, "x.dat"},
        {"move", [&] { moveRasterFiles(path("new.dat"), path("x.dat")); }, "x.dat"},
        {"replace", [&] { replaceRasterFiles(path("old.dat"), path("new.dat")); }, "old.dat"},
        {"edit",
         [&] {
             editRasterFiles(path("old.dat"), [&](const std::string& copy) {
                 const auto edited = RasterSource::open(copy);
                 edited->setTransform({200, 1, 0, 0, 0, -1});
                 edited->write(1, 0, 0, filled(2).plane());
                 edited->flush();
             });
         },
         "old.dat"},
    };
    for (const Case& c : cases) {
        int steps = 0;
        for (bool done = false; !done; ++steps) {
            SCOPED_TRACE(std::string(c.name) + ", step " + std::to_string(steps));
            ASSERT_LT(steps, 50);
            make("old.dat", 1);
            make("new.dat", 2);
            renamesLeft = steps;
            try {
                c.work();
            } catch (const Failure&) {}
            done = renamesLeft >= 0;  // none has failed
            renamesLeft = -1;

            const bool isNew = std::filesystem::exists(path(c.result)) && valueIn(c.result) == 2;
            if (done) {
                EXPECT_TRUE(isNew);
            }
            if (std::string(c.result) == "old.dat" && !isNew) {
                EXPECT_EQ(valueIn("old.dat"), 1);
            }
            if (!isNew) {
                EXPECT_EQ(valueIn("new.dat"), 2);
                EXPECT_NO_THROW(c.work());
                EXPECT_EQ(valueIn(c.result), 2);
            }
            for (const char* name : {"old.dat", "new.dat", "x.dat"})
                if (std::filesystem::exists(path(name))) removeRasterFiles(path(name));
            EXPECT_EQ(listing(), std::set<std::string>());
        }
        EXPECT_GT(steps, 1) << c.name;  // one failed at least
    }
}

}  // namespace
}  // namespace vexa
