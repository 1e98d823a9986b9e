// A raster with several files is moved by several renames, and each of them may fail. Afterwards either the old or the
// new raster is complete, and the operation can be repeated. There are also disks without links and locks, on which
// only plain renames work.
#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/test_folder.h"

#include <atomic>
#include <cerrno>
#include <fcntl.h>
#include <functional>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

namespace {

// Countdown shared by the replaced functions and the tests. Each rename that is asked for lowers
// it, and the one that finds 0 fails and leaves -1. With 2, two renames work, the third fails and
// later ones work again. A test can therefore tell from the value left whether a failure took
// place.
int renamesLeft = -1;  // number of renames until one fails; below 0 none does

std::string plainDisk;  // a folder without links and locks; empty: there is none

// The test for empty is needed because every path starts with an empty text. Paths are compared as
// text, so a relative path doesn't count as being in the folder.
bool isOnPlainDisk(const char* path) { return !plainDisk.empty() && std::string_view(path).starts_with(plainDisk); }
// The first condition keeps a negative counter where it is, so that exactly one rename fails for
// each time the counter is set.
bool failsNow() { return renamesLeft >= 0 && renamesLeft-- == 0; }

}  // namespace

// The functions below replace those of the C library in this program.
extern "C" int renameat2(int fromFolder, const char* from, int toFolder, const char* to, unsigned flags) noexcept {
    // This comes before the check of the flags, so a rename that the plain disk refuses is counted
    // too.
    if (failsNow()) return errno = EIO, -1;
    if (flags != 0 && isOnPlainDisk(to)) return errno = EINVAL, -1;
    // The system is called directly, as a call of the library's function would end up here again.
    return static_cast<int>(::syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags));
}
extern "C" int rename(const char* from, const char* to) noexcept {
    // Goes through the function above, so that both kinds of rename share one countdown.
    return ::renameat2(AT_FDCWD, from, AT_FDCWD, to, 0);
}
extern "C" int link(const char* from, const char* to) noexcept {
    if (isOnPlainDisk(to)) return errno = EPERM, -1;
    return static_cast<int>(::syscall(SYS_linkat, AT_FDCWD, from, AT_FDCWD, to, 0));
}
extern "C" int symlink(const char* from, const char* to) noexcept {
    if (isOnPlainDisk(to)) return errno = EPERM, -1;
    return static_cast<int>(::syscall(SYS_symlinkat, from, AT_FDCWD, to));
}
extern "C" int flock(int file, int way) noexcept {
    // One byte less is offered to readlink, which writes no terminating zero; the zeros set here
    // end the text.
    char path[4096] = {};  // locks of other test programs in the temporary folder must still work
    // A lock is asked for by descriptor, so the path has to be looked up before it can be
    // compared.
    if (!plainDisk.empty() &&
        ::readlink(("/proc/self/fd/" + std::to_string(file)).c_str(), path, sizeof path - 1) > 0 && isOnPlainDisk(path))
        return errno = ENOSYS, -1;
    return static_cast<int>(::syscall(SYS_flock, file, way));
}

namespace vexa {
namespace {

class FailingRename : public TestFolder {
protected:
    // The georeference, which is in a companion file, depends on the value.
    void make(const std::string& name, uint8_t value) {
        // The value is in the pixels and in the corner: 2 gives a corner at 200. A data file of
        // one raster beside the companion of another is noticed that way.
        NewRaster shape{.columns = 30, .rows = 20, .transform = std::array<double, 6>{value * 100.0, 1, 0, 0, 0, -1}};
        RasterWriter writer(path(name), formatNamed("ENVI"), shape);
        writer.write(0, 0, std::array{filled(value).plane()});
        writer.finish();
    }
    static OwnedPlane filled(uint8_t value) {
        OwnedPlane plane(30, 20, PT_U8);
        plane.plane().mask.setAll();
        std::fill_n(plane.plane().as<uint8_t>().pixels, 600, value);
        return plane;
    }
    // The value of all pixels; -1 if they differ, or the georeference belongs to another value.
    int valueIn(const std::string& name) const {
        const auto source = RasterSource::open(path(name));
        const OwnedPlane plane(30, 20, PT_U8);
        source->read(1, {0, 0, 30, 20}, plane.plane());
        const uint8_t* pixels = plane.plane().as<uint8_t>().pixels;
        const bool same = std::all_of(pixels, pixels + 600, [&](uint8_t pixel) { return pixel == pixels[0]; });
        // Pixels of 2 with a corner at 100 give -1, as does a raster without a transform.
        return same && source->info()->transform && (*source->info()->transform)[0] == pixels[0] * 100.0 ? pixels[0]
                                                                                                         : -1;
    }
};

// Each case runs again and again, with the failure one rename later each time, until a run gets
// through without one. So each rename of an operation fails once, however many there are.
TEST_F(FailingRename, LeavesOneWholeRaster) {
    struct Case {
        const char* name;
        std::function<void()> work;
        const char* result;  // the name of the new raster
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
             // The copy gets the pixels and the corner that new.dat has, so the checks below fit
             // this case as well.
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
            // Both rasters are made while the counter is off, as renames of the writer would
            // otherwise use it up.
            make("old.dat", 1);
            make("new.dat", 2);
            renamesLeft = steps;
            try {
                c.work();
            } catch (const Failure&) {}
            // With three renames, a start at 2 ends at -1, and a start at 3 ends at 0, which ends
            // the loop.
            done = renamesLeft >= 0;  // no rename has failed
            // Must be off before the checks, which repeat the work and expect it to succeed.
            renamesLeft = -1;

            const bool isNew = std::filesystem::exists(path(c.result)) && valueIn(c.result) == 2;
            if (done) {
                EXPECT_TRUE(isNew);
            }
            if (std::string(c.result) == "old.dat" && !isNew) {
                EXPECT_EQ(valueIn("old.dat"), 1);
            }
            // As the result isn't there, its source must still be whole, and the same call must
            // now work despite what the failed one left.
            if (!isNew) {
                EXPECT_EQ(valueIn("new.dat"), 2);
                EXPECT_NO_THROW(c.work());
                EXPECT_EQ(valueIn(c.result), 2);
            }
            // The listing must be empty afterwards, so temporary files left by the failed attempt
            // count as an error.
            for (const char* name : {"old.dat", "new.dat", "x.dat"})
                if (std::filesystem::exists(path(name))) removeRasterFiles(path(name));
            EXPECT_EQ(listing(), std::set<std::string>());
        }
        // The last run, which has no failure, is counted too; 1 would mean that the work never
        // came to a replaced rename.
        EXPECT_GT(steps, 1) << c.name;  // at least one rename has failed
    }
}

class PlainDisk : public FailingRename {
protected:
    void SetUp() override {
        FailingRename::SetUp();
        plainDisk = path("");
    }
    // The prefix is cleared before the folder is taken down, so that the base class works with
    // ordinary functions again.
    void TearDown() override {
        plainDisk.clear();
        FailingRename::TearDown();
    }
};

TEST_F(PlainDisk, TakesResults) {
    for (const auto& [name, format] : {std::pair("a.dat", "ENVI"), {"a.tif", "TIFF"}, {"a.crf", "CRF"}}) {
        SCOPED_TRACE(name);
        make("new.dat", 1);
        const auto made = RasterSource::open(path("new.dat"));
        saveRaster(*made, path(name), formatNamed(format));
        // Without links and flags a taken name must still be noticed, as replacing wasn't asked
        // for.
        EXPECT_THROW(saveRaster(*made, path(name), formatNamed(format)), Failure);
        make("newer.dat", 2);
        const auto saved =
            saveRaster(*RasterSource::open(path("newer.dat")), path(name), formatNamed(format), {.replace = true});
        saved->setStatistics(1, {2, 2, 2, 0});
        saved->buildPyramids(Resampling::nearest, 1);
        EXPECT_EQ(valueIn(name), 2);
        const auto now = RasterSource::open(path(name))->info();
        EXPECT_EQ(now->bands[0].statistics, (StoredStatistics{2, 2, 2, 0}));
        EXPECT_EQ(now->bands[0].pyramids.size(), 1u);
        moveRasterFiles(path(name), path("moved." + extensionOf(name).substr(1)));
        removeRasterFiles(path("moved." + extensionOf(name).substr(1)));
        for (const char* old : {"new.dat", "newer.dat"}) removeRasterFiles(path(old));
        EXPECT_EQ(listing(), std::set<std::string>());
    }
}

TEST_F(PlainDisk, GivesANameToOneAlone) {
    for (int turn = 0; turn < 200; ++turn) {
        std::atomic<int> winners = 0;
        {
            // The threads are joined at the end of this block, so the checks below see the final
            // state.
            std::vector<std::jthread> rivals;
            for (const std::string name : {"1", "2", "3"})
                rivals.emplace_back([&, name] {
                    replaceFile(path(name), name);
                    winners += renameIfFree(path(name), path("a"));
                });
        }
        // One rival gets the name. The folder then holds "a" with one character and the files of
        // the two losers; a fourth entry would be a leftover.
        ASSERT_EQ(winners, 1);
        ASSERT_EQ(readFile(path("a")).size(), 1u);
        ASSERT_EQ(listing().size(), 3u);
        std::filesystem::remove(path("a"));
    }
}

}  // namespace
}  // namespace vexa
