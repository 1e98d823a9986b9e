// A disk may fail at any write, also at the last one, when a file is closed. If an operation reports success all pixels
// are there, and if it reports an error the old raster is.
#include "platform/com/error.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/test_folder.h"

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <dlfcn.h>
#include <functional>
#include <stdio_ext.h>
#include <unistd.h>
#include <zlib.h>

namespace {

std::atomic<int> callsLeft = -1;  // number of calls until one fails; below 0 none does

bool failsNow() { return callsLeft >= 0 && callsLeft-- == 0; }
template<class Function> Function* real(const char* name) {
    return reinterpret_cast<Function*>(::dlsym(RTLD_NEXT, name));
}

}  // namespace

// The functions below replace those of the C library in this program.
extern "C" size_t fwrite(const void* from, size_t size, size_t count, FILE* file) {
    static const auto next = real<size_t(const void*, size_t, size_t, FILE*)>("fwrite");
    if (failsNow()) return errno = ENOSPC, 0;
    return next(from, size, count, file);
}
extern "C" ssize_t pwrite(int file, const void* from, size_t size, off_t place) {
    static const auto next = real<ssize_t(int, const void*, size_t, off_t)>("pwrite");
    if (failsNow()) return errno = ENOSPC, -1;
    return next(file, from, size, place);
}
extern "C" int fclose(FILE* file) {
    static const auto next = real<int(FILE*)>("fclose");
    if (!failsNow()) return next(file);
    ::__fpurge(file);  // drops the buffered bytes
    next(file);
    return errno = ENOSPC, EOF;
}
// GDAL's threads compress blocks, and report no error when they run out of memory.
extern "C" int deflateInit_(z_streamp stream, int level, const char* version, int size) {
    static const auto next = real<int(z_streamp, int, const char*, int)>("deflateInit_");
    if (!failsNow()) return next(stream, level, version, size);
    errno = ENOMEM;
    return Z_MEM_ERROR;
}

namespace vexa {
namespace {

constexpr int32_t width = 160, height = 100;  // more pixels than any buffer holds

class FailingWrite : public TestFolder {
protected:
    static OwnedPlane filled(uint8_t value) {
        OwnedPlane plane(width, height, PT_U8);
        plane.plane().mask.setAll();
        uint8_t* pixels = plane.plane().as<uint8_t>().pixels;
        uint32_t noise = 1;  // noise, which compresses badly; the last two bits are the value
        for (int i = 0; i < width * height; ++i)
            pixels[i] = static_cast<uint8_t>((noise = noise * 1664525 + 1013904223) >> 24 & ~3u) | value;
        return plane;
    }
    void make(const std::string& name, uint8_t value) {
        NewRaster shape{.columns = width, .rows = height, .hasHoles = false};
        RasterWriter writer(path(name), formatNamed("TIFF"), shape, true);
        writer.write(0, 0, std::array{filled(value).plane()});
        writer.finish();
    }
    // The value of all pixels; -1 if they differ or can't be read. With a cell size of 2 they come from the pyramids.
    int valueIn(const std::string& name, int32_t cellSize = 1) const {
        try {
            const OwnedPlane plane(width / cellSize, height / cellSize, PT_U8);
            RasterSource::open(path(name))->read(1, {0, 0, width, height}, plane.plane());
            const uint8_t* pixels = plane.plane().as<uint8_t>().pixels;
            const bool same = std::all_of(pixels, pixels + plane.plane().size(),
                                          [&](uint8_t pixel) { return (pixel & 3) == (pixels[0] & 3); });
            return same && plane.plane().mask.allValid() ? pixels[0] & 3 : -1;
        } catch (const Failure&) {
            return -1;
        }
    }
};

TEST_F(FailingWrite, IsTold) {
    struct Case {
        std::string name;
        std::function<void()> work;
        std::function<bool()> isDone;
        bool isInPlace = false;  // the file is changed directly, so the old pixels may be lost
    };
    std::vector<Case> cases{
        {"edit",
         [&] {
             editRasterFiles(path("old.tif"), [&](const std::string& copy) {
                 const auto edited = RasterSource::open(copy);
                 edited->write(1, 0, 0, filled(2).plane());
                 edited->flush();
             });
         },
         [&] { return valueIn("old.tif") == 2; }},
        {"write in place",
         [&] {
             const auto old = RasterSource::open(path("old.tif"));
             old->write(1, 0, 0, filled(2).plane());
             old->flush();
         },
         [&] { return valueIn("old.tif") == 2; }, true},
        {"pyramids", [&] { RasterSource::open(path("old.tif"))->buildPyramids(Resampling::nearest, 2, "", 0); },
         [&] {
             return RasterSource::open(path("old.tif"))->info()->bands[0].pyramids.size() == 2 &&
                    valueIn("old.tif", 2) == 1;
         }},
        {"describe", [&] { RasterSource::open(path("old.tif"))->setMetadata("Place", "Here"); },
         [&] { return RasterSource::open(path("old.tif"))->metadata()["Place"] == "Here"; }},
    };
    cases.push_back({"save packed",
                     [&] {
                         saveRaster(*RasterSource::open(path("new.tif")), path("packed.tif"), formatNamed("TIFF"),
                                    {.options = {"COMPRESS=DEFLATE", "BLOCKYSIZE=16"}});
                     },
                     [&] { return valueIn("packed.tif") == 2; }});
    for (const char* format : {"TIFF", "BIL", "ENVI", "PNG", "JP2", "IMAGINE Image", "BMP", "ASC"}) {
        const std::string made = "made." + formatNamed(format).extension;
        cases.push_back({std::string("save ") + format,
                         [this, made, format] {
                             saveRaster(*RasterSource::open(path("new.tif")), path(made), formatNamed(format));
                         },
                         [this, made] { return valueIn(made) == 2; }});
    }
    std::filesystem::create_directory(path("kept"));
    make("kept/old.tif", 1);
    make("kept/new.tif", 2);
    for (const Case& c : cases) {
        int calls = 0;
        for (bool done = false; !done; ++calls) {
            SCOPED_TRACE(c.name + ", call " + std::to_string(calls));
            ASSERT_LT(calls, 500);
            for (const std::string& name : listing())
                if (name != "kept") std::filesystem::remove_all(path(name));
            for (const std::string name : {"old.tif", "new.tif"})
                std::filesystem::copy_file(path("kept/" + name), path(name));
            bool isTold = false;
            callsLeft = calls;
            try {
                c.work();
            } catch (const Failure& failure) {
                isTold = true;
                EXPECT_EQ(failure.text().find(".saving"), std::string::npos) << failure.text();
            }
            done = callsLeft >= 0;  // no call has failed
            callsLeft = -1;

            if (done) {
                EXPECT_FALSE(isTold);
            }
            if (!isTold) {
                EXPECT_TRUE(c.isDone());
            } else if (!c.isInPlace) {
                EXPECT_EQ(valueIn("old.tif"), 1);
            }
        }
        EXPECT_GT(calls, 1) << c.name;  // at least one call has failed
    }
}

// ENVI files are written past GDAL, if their rows aren't too short.
TEST_F(FailingWrite, TellsThatTheDiskIsFull) {
    NewRaster shape{.columns = width, .rows = height, .type = PT_S16, .hasHoles = false};
    RasterWriter(path("a.tif"), formatNamed("TIFF"), shape, true).finish();
    const auto raster = saveRaster(*RasterSource::open(path("a.tif")), path("a.dat"), formatNamed("ENVI"));
    raster->write(1, 0, 0, filled(2).plane());
    HRESULT code = S_OK;
    callsLeft = 0;
    try {
        raster->write(1, 0, 0, filled(3).plane());
    } catch (const Failure& failure) {
        code = failure.code();
    }
    callsLeft = -1;
    EXPECT_EQ(code, STG_E_MEDIUMFULL);
}

}  // namespace
}  // namespace vexa
