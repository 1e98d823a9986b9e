/*
 * Checks that rasters survive being written, copied, edited, moved and replaced, by comparing the
 * pixels and holes that come back with those that went in. Most tests send planes from pattern()
 * through a RasterWriter, whose write() calls must come before the one finish(), then fetch the
 * result with readAll() and count deviations with differences(). Copies go through saveRaster()
 * instead and are judged in the same way. The limit of GDAL's cache belongs to the whole process,
 * so tests that shrink it join their threads and put it back before they end. Tests of full disks,
 * missing rights and killed saves run the work in a forked child, whose limits and signals don't
 * reach the test process.
 */
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/still_wanted.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/created_rasters.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/georeference/file_place.h"
#include "platform/raster_store/holes/own_holes.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/slices/variable_path.h"

#include <atomic>
#include <cmath>
#include <csignal>
#include <filesystem>
#include <iterator>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>

using namespace vexa;

namespace {

// A plane has 3072 cells. That is enough for all 256 values of a byte and for the separate runs of
// holes that some tests put at index 500 or 1000.
constexpr int32_t width = 64, height = 48;

// Values within the range of the type; some pixels are invalid.
OwnedPlane pattern(rstPixelType type, int32_t band, int32_t columns = width, int32_t rows = height, bool holes = true) {
    // The caller gets a plane that depends on the arguments alone, so a test can make the expected
    // pixels again instead of keeping them. Signed types need at least 6 elements, and
    // floating-point types 7, because of the fixed places below.
    OwnedPlane made(columns, rows, type);
    visitPlane(made.plane(), [&](auto view) {
        using T = typename decltype(view)::Value;
        // Types below PT_U8 use their whole range, for example 0 to 3 with 2 bits. The others stay
        // below 100, which fits even a signed byte and leaves values such as 200 and 255 free for
        // NoData. As 7 and 100 have no common factor, 100 successive elements have 100 different
        // values.
        const int wrap = type < PT_U8 ? 1 << bitsPerPixel(type) : 100;
        for (size_t i = 0; i < view.size() * static_cast<size_t>(view.elements); ++i)
            view.pixels[i] = static_cast<T>((static_cast<int>(i) * 7 + band) % wrap);
        // One negative number shows whether the sign gets lost on the way. This holds for
        // floating-point types too, as they also count as signed here.
        if constexpr (std::is_signed_v<T>) view.pixels[5] = static_cast<T>(-5);
        // A fraction that binary floats hold exactly, so a format that rounds to integers is
        // noticed and one that doesn't passes a comparison of bytes.
        if constexpr (std::is_floating_point_v<T>) view.pixels[6] = static_cast<T>(0.25);
    });
    made.plane().mask.setAll();
    // Holes are at 10, 21, 32 and so on, the places where i % 11 is 10. The special values at 5
    // and 6 stay valid, and a plane of up to 10 cells has no holes at all.
    for (size_t i = 10; holes && i < made.plane().size(); i += 11) made.plane().mask.clear(i);
    // The Plane objects that callers take from the result refer to its memory, so the OwnedPlane
    // has to outlive them.
    return made;
}

// Returns 0 if both planes have the same type, the same holes and the same bytes in valid pixels.
// Values under the holes of `a` don't count, since formats may put anything there. A pixel that is
// valid in `a` alone can count twice, so the result tells equal from unequal and isn't a number of
// pixels. `b` needs at least as many cells as `a`.
int differences(const Plane& a, const Plane& b) {
    // The size comes from `a` alone. If the types differ, the count starts at 1 and can't get back
    // to 0, whatever the bytes are.
    const auto bytes = static_cast<size_t>(bytesPerPixel(a.type));
    int count = a.type != b.type;
    for (size_t i = 0; i < a.size(); ++i) {
        count += a.mask.isValid(i) != b.mask.isValid(i);
        if (a.mask.isValid(i))
            count += std::memcmp(static_cast<uint8_t*>(a.pixels) + i * bytes,
                                 static_cast<uint8_t*>(b.pixels) + i * bytes, bytes) != 0;
    }
    // As bytes are compared, 0 and -0 differ in floats, while a NaN equals another one with the
    // same bits.
    return count;
}

// Bands count from 1 here, but from 0 in pattern(), so band 3 of a file belongs to pattern(type,
// 2). Without `type` the plane has the type of the file, and differences() then also notices if
// the file was stored in another one.
OwnedPlane readAll(const RasterSource& source, int32_t band, std::optional<rstPixelType> type = {}) {
    const auto info = source.info();
    OwnedPlane read(info->columns, info->rows, type.value_or(info->type()));
    // The window is as large as the plane, so one cell of the file becomes one cell of the plane,
    // without resampling.
    source.read(band, {0, 0, static_cast<double>(info->columns), static_cast<double>(info->rows)}, read.plane());
    return read;
}

// One band of bytes in UTM zone 33 north, with square cells of 20 m and the upper left corner at
// (500000, 4600000). The transform has GDAL's order: x, cell width, rotation, y, rotation, and the
// cell height, which is negative because rows run south. Tests copy this and change the copy.
const NewRaster plain{.columns = width,
                      .rows = height,
                      .type = PT_U8,
                      .transform = std::array<double, 6>{500000, 20, 0, 4600000, 0, -20},
                      .reference = SpatialReference::fromCode(32633)};

}  // namespace

// The base class supplies the folder: path() leads into it, and listing() tells which files it
// has, which shows whether a failed or replaced raster left something behind.
class RasterWriterTest : public TestFolder {
protected:
    // Writes the pattern of each band as one part and returns the finished raster. `holes` decides
    // about the pixels only. Whether the file expects holes is up to shape.hasHoles, so the two
    // can be set against each other.
    std::shared_ptr<RasterSource> write(const std::string& name, const char* format, const NewRaster& shape,
                                        bool replace = false, bool holes = true) {
        RasterWriter writer(path(name), formatNamed(format), shape, replace);
        // `planes` refers to pixels that `owned` holds, so `owned` must live until write()
        // returns. It may grow in between, because moving an OwnedPlane leaves its pixels where
        // they are.
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int32_t band = 0; band < shape.bands; ++band)
            planes.push_back(owned.emplace_back(pattern(shape.type, band, shape.columns, shape.rows, holes)).plane());
        writer.write(0, 0, planes);
        return writer.finish();
    }
    // The text of the last refusal. It is printed when a count of formats is wrong, where it is
    // often the quickest hint at the cause.
    std::string lastWords;
};

// GDAL holds a lock for all netCDF files while it writes one. Threads that need room in its cache, such as those whose saves
// are cancelled here, or that edit such a file, would wait for each other.
TEST_F(RasterWriterTest, NetCdfFilesAreSavedWhileTheCacheIsFull) {
    // With 2 bytes per pixel this makes 3.6 MB, over three times the cache of 1 MB that is set
    // below. So blocks must leave the cache while files are still being written.
    constexpr int32_t columns = 3000, rows = 600;
    NewRaster shape = plain;
    shape.columns = columns;
    shape.rows = rows;
    shape.type = PT_S16;
    const auto edited = write("edited.nc", "netCDF", shape);
    const GIntBig room = GDALGetCacheMax64();
    GDALSetCacheMax64(1 << 20);
    // The two threads that finish their files count this down. The editing thread and the two that
    // give up their files go on until it is 0, so there is competition during the whole time.
    std::atomic<int> saving = 2;
    std::vector<std::jthread> threads;
    const OwnedPlane part(600, 100, PT_S16);
    part.plane().mask.setAll();
    // Changes the same cells over and over, which keeps bringing altered blocks of a netCDF file
    // into the cache.
    threads.emplace_back([&] {
        while (saving > 0) edited->write(1, 100, 100, part.plane());
    });
    for (int number = 0; number < 4; ++number)
        threads.emplace_back([&, number] {
            // Threads 0 and 1 save five files each. Threads 2 and 3 write the upper half only and
            // drop the writer, which deletes the unfinished raster, then start the next one.
            const bool isSaved = number < 2;
            for (int turn = 0; isSaved ? turn < 5 : saving > 0; ++turn) {
                const std::string name = std::to_string(number) + "-" + std::to_string(turn) + ".nc";
                RasterWriter writer(path(name), formatNamed("netCDF"), shape, false);
                for (int32_t row = 0; row < (isSaved ? rows : rows / 2); row += 100)
                    for (int32_t column = 0; column < columns; column += 600)
                        writer.write(column, row, {&part.plane(), 1});
                if (isSaved) writer.finish();
            }
            if (isSaved) --saving;
        });
    // Destroying a jthread waits for its end. If the threads blocked each other, the test would
    // hang here. The cache may get its old limit only after this.
    threads.clear();
    GDALSetCacheMax64(room);
    // These are the files of the last of five turns, so both savers came through.
    EXPECT_TRUE(fileExists(path("0-4.nc")) && fileExists(path("1-4.nc")));
}

// GDAL asks after each band whether to go on, but ignores the answer if it has so few rows.
TEST_F(RasterWriterTest, LongSeriesCanBeCancelledOnTheirWayToNetCdf) {
    // 300 bands of only 20 pixels each: many bands to pass, but few rows within which a request to
    // stop could be noticed.
    NewRaster shape = plain;
    shape.columns = 4;
    shape.rows = 5;
    shape.bands = 300;
    shape.transform = transformOf({500000, 5500000, 10, 10, 4, 5});
    RasterWriter writer(path("none.nc"), formatNamed("netCDF"), shape);
    const OwnedPlanes planes(4, 5, 300, PT_U8);
    for (const Plane& plane : planes) fillPlane(plane, 1), plane.mask.setAll();
    writer.write(0, 0, planes);
    // `asking` must be gone before the next save, or that would be cancelled too. Hence the inner
    // block.
    int asked = 0;
    {
        const StillWanted asking([&] {
            // The first 100 questions are answered with yes, so that the work is well under way
            // when it is cancelled.
            if (++asked > 100) fail(E_CANCELLED, "Cancelled.");
        });
        EXPECT_THROW(writer.finish(), Failure);
    }
    // The count is above 100 once it was cancelled. Staying below 200 means that the work stopped
    // soon and didn't go on through the 300 bands.
    EXPECT_LT(asked, 200);

    double last = 0;
    const auto series = write("series.nc", "netCDF", shape);
    saveRaster(*series, path("copy.nc"), formatNamed("netCDF"), {.progress = [&](double done) {
        // std::exchange returns the previous value and stores the new one, so the progress may
        // stand still but not go back.
        EXPECT_GE(done, std::exchange(last, done));
        return true;
    }});
}

// GDAL looks through all blocks for each further one once its cache is full.
TEST_F(RasterWriterTest, CopiesToNetCdfHaveRoomInTheCache) {
    NewRaster shape = plain;
    // 2.25 MB of bytes, more than twice the cache of 1 MB.
    shape.columns = shape.rows = 1500;
    const auto from = write("from.tif", "TIFF", shape);
    const GIntBig room = GDALGetCacheMax64();
    GDALSetCacheMax64(1 << 20);
    CopyOptions options;
    options.progress = [](double) {
        // Both numbers are taken at the time of the report, so the limit may be higher during the
        // copy. What counts is that the used part stays within it.
        EXPECT_LE(GDALGetCacheUsed64(), GDALGetCacheMax64());
        return true;
    };
    saveRaster(*from, path("to.nc"), formatNamed("netCDF"), options);
    // Whatever the copy does to the limit while it runs, it has to leave the one that it found.
    EXPECT_EQ(GDALGetCacheMax64(), 1 << 20);
    GDALSetCacheMax64(room);
}

// To make room in GDAL's cache, a thread writes blocks of others. The cache is much too small here, as with many bands,
// and each part ends within compressed blocks. In some files a valid pixel with the NoData value comes late, so that a
// mask replaces the value.
TEST_F(RasterWriterTest, WritersAtOnceLoseNothingWhileOthersRead) {
    constexpr int32_t columns = 4000, rows = 300;
    // Values are 0 to 254, so 255 is free except for one pixel of the files 1 and 2, in row 200.
    // File 1 has (50 + 2 * 7 + 3) % 255 = 67 in row 2, column 3. The files differ by 50 at the
    // same place, so a block that ended up in the wrong file would be noticed.
    const auto valueAt = [](int number, int32_t row, int32_t column) {
        const bool isLate = number > 0 && row == 200 && column == 0;
        return static_cast<uint8_t>(isLate ? 255 : (number * 50 + row * 7 + column) % 255);
    };
    NewRaster shape = plain;
    shape.columns = columns;
    shape.rows = rows;
    shape.hasHoles = true;
    shape.options = {"COMPRESS=DEFLATE"};
    write("read.tif", "TIFF", shape);
    const GIntBig room = GDALGetCacheMax64();
    GDALSetCacheMax64(2 << 20);
    std::atomic<int> writing = 3;
    std::vector<std::jthread> threads;
    for (int number = 0; number < 3; ++number)
        threads.emplace_back([&, number] {
            NewRaster own = shape;
            // File 0 has no NoData value. The others start with 255 and must give it up in row
            // 200, when many blocks have already been written with it.
            if (number > 0) {
                own.noData = 255;
                own.noDataMayGo = true;
            }
            RasterWriter writer(path(std::to_string(number) + ".tif"), formatNamed("TIFF"), own, false);
            // The line is used again for each row. That works because write() copies planes if it
            // isn't told a value in the holes.
            const OwnedPlane line(columns, 1, PT_U8);
            for (int32_t row = 0; row < rows; ++row) {
                for (int32_t column = 0; column < columns; ++column)
                    line.plane().as<uint8_t>().at(column, 0) = valueAt(number, row, column);
                line.plane().mask.setAll();
                // The hole of each row is on the diagonal. Row 200 has it in column 200, so the
                // late pixel with 255 in column 0 stays valid.
                line.plane().mask.clear(static_cast<size_t>(row));
                writer.write(0, row, {&line.plane(), 1});
            }
            writer.finish();
            // Only after finish(), so that the readers also compete with the closing of the files.
            --writing;
        });
    for (int number = 0; number < 2; ++number)
        threads.emplace_back([&] {
            const auto source = RasterSource::open(path("read.tif"));
            const OwnedPlane part(100, 100, PT_U8);
            // The start moves on by 256 columns and returns to 10 after 15 turns. The last one is
            // 3584 + 10, so the part ends at column 3694, within the 4000 of the file.
            for (int32_t turn = 0; writing > 0; ++turn)
                source->read(1, {turn * 256 % 3840 + 10.0, 20, 100, 100}, part.plane());
        });
    threads.clear();
    GDALSetCacheMax64(room);
    for (int number = 0; number < 3; ++number) {
        // The file is opened anew, so this is what reached the file and not what the writer had in
        // memory.
        const OwnedPlane all = readAll(*RasterSource::open(path(std::to_string(number) + ".tif")), 1);
        int64_t lost = 0;
        for (int32_t row = 0; row < rows; ++row)
            for (int32_t column = 0; column < columns; ++column) {
                const bool isHole = column == row;
                // Validity is wrong if a hole is valid or another pixel isn't. Values are compared
                // outside of the holes only.
                lost += all.plane().mask.isValid(static_cast<size_t>(row) * columns + static_cast<size_t>(column)) ==
                        isHole;
                lost += !isHole && all.plane().as<uint8_t>().at(column, row) != valueAt(number, row, column);
            }
        EXPECT_EQ(lost, 0) << number;
    }
}

// The same for squares that overlap several blocks and are written one after the other.
TEST_F(RasterWriterTest, EditorsAtOnceLoseNothing) {
    // 12 x 12 squares of 100 cells cover the raster exactly, without gaps or overlaps.
    constexpr int32_t side = 1200, step = 100, steps = side / step;
    NewRaster shape = plain;
    shape.columns = shape.rows = side;
    shape.hasHoles = false;
    const GIntBig room = GDALGetCacheMax64();
    GDALSetCacheMax64(1 << 20);
    std::atomic<int> lost = 0;
    std::vector<std::jthread> threads;
    for (int number = 0; number < 4; ++number)
        threads.emplace_back([&, number] {
            for (int turn = 0; turn < 8; ++turn) {
                // Each thread has its own file and replaces it in each turn. The pixels that are
                // written first only have to disappear under the squares.
                const auto edited = write(std::to_string(number) + ".img", "IMAGINE Image", shape, true, false);
                const OwnedPlane square = pattern(PT_U8, 100 + number, step, step, false);
                for (int32_t i = 0; i < steps * steps; ++i) {
                    // 41 and 144 have no common factor, so each square comes exactly once, but
                    // neighbours come far apart: 0, 41, 82, 123, 20. Square 41 is at column 500,
                    // row 300. Blocks therefore leave the cache half changed and must come back
                    // with the earlier change.
                    const int32_t place = i * 41 % (steps * steps);
                    edited->write(1, place % steps * step, place / steps * step, square.plane());
                }
                edited->flush();
                const OwnedPlane all = readAll(*edited, 1);
                // As the same square was written everywhere, a cell must equal the one at its
                // position modulo 100. Cells with the old pattern or from another thread's file
                // are counted.
                for (int32_t row = 0; row < side; ++row)
                    for (int32_t column = 0; column < side; ++column)
                        lost += all.plane().as<uint8_t>().at(column, row) !=
                                square.plane().as<uint8_t>().at(column % step, row % step);
            }
        });
    threads.clear();
    GDALSetCacheMax64(room);
    EXPECT_EQ(lost, 0);
}

// Some formats write past the cache.
TEST_F(RasterWriterTest, WritesAllFormatsWhileTheCacheIsFull) {
    write("read.tif", "TIFF", plain);
    const DatasetHandle host(GDALDataset::Open(path("read.tif").c_str()));
    const GIntBig room = GDALGetCacheMax64();
    // A locked block can't be removed from the cache. With a limit of 1 byte the cache thus
    // remains too full, whatever else GDAL throws out.
    GDALRasterBlock* const block = host->GetRasterBand(1)->GetLockedBlockRef(0, 0);
    GDALSetCacheMax64(1);
    for (const char* format : {"CRF", "TIFF", "ENVI"})
        EXPECT_NO_THROW(write("a." + formatNamed(format).extension, format, plain)) << format;
    // GDAL can't read HDF files while it writes them, and these parts are less than a block.
    NewRaster shape = plain;
    shape.bands = 2;
    const OwnedPlane half = pattern(PT_U8, 1, width, height / 2);
    RasterWriter writer(path("a.hdf"), formatNamed("HDF"), shape);
    // The upper and the lower half come in separate calls, each for both bands, so the second one
    // has to complete blocks that the first one began.
    for (const int32_t row : {0, height / 2}) writer.write(0, row, std::array{half.plane(), half.plane()});
    const auto saved = writer.finish();
    // The lock must be released before `host` closes the file at the end of the test, since the
    // block belongs to it.
    GDALSetCacheMax64(room);
    block->DropLock();
    for (const int32_t row : {0, height / 2}) {
        const OwnedPlane part(width, height / 2, PT_U8);
        saved->read(1, {0.0, static_cast<double>(row), width, height / 2}, part.plane());
        EXPECT_EQ(differences(half.plane(), part.plane()), 0) << row;
    }
}

// GDAL leaves out blocks that have nothing but zeros or the NoData value, and fills them when it closes the file. By then
// a valid pixel may have replaced the value by a mask. For several bands of floats, the writer chooses the value.
TEST_F(RasterWriterTest, BlocksThatLeftTheCacheKeepZerosAndHoles) {
    // Three blocks lie one below the other, and each gets one kind of content.
    constexpr int32_t side = 256;  // of a block
    const GIntBig room = GDALGetCacheMax64();
    // With room for a single byte, a block has to leave the cache as soon as another one is
    // needed.
    GDALSetCacheMax64(1);
    for (const char* format : {"TIFF", "netCDF"})
        for (const rstPixelType type : {PT_U8, PT_F32}) {
            SCOPED_TRACE(std::string(format) + ", pixels of type " + std::to_string(type));
            NewRaster shape = plain;
            shape.columns = side;
            shape.rows = 3 * side;
            shape.bands = 2;
            shape.type = type;
            // Bytes get a value that the third block has in valid pixels. Floats get none, so the
            // writer's own choice is tested.
            if (type == PT_U8) shape.noData = 255;
            shape.noDataMayGo = true;
            RasterWriter writer(path("a"), formatNamed(format), shape, true);
            const OwnedPlane pixels(side, shape.rows, type), block(side, side, type);
            for (const int32_t row : {0, 1, 2}) {  // holes, zeros, and pixels that look like holes
                // Row 0 is 0 and invalid, row 1 is 0 and valid, row 2 is 255 and valid. For bytes,
                // the last one takes the NoData value away when the holes of row 0 have already
                // left the cache.
                fillPlane(block.plane(), row == 2 ? 255 : 0);
                block.plane().mask.fill(0, side * side, row > 0);
                // Collects the three blocks in one plane, as the raster should come back.
                copyPart(block.plane(), 0, 0, pixels.plane(), 0, row * side, side, side);
                writer.write(0, row * side, std::vector(2, block.plane()));
            }
            EXPECT_EQ(differences(pixels.plane(), readAll(*writer.finish(), 2, type).plane()), 0);
        }
    GDALSetCacheMax64(room);
}

// Most formats have one mask for all bands. Holes of single bands then need a value that no pixel has, in a larger type
// if necessary.
TEST_F(RasterWriterTest, BandsKeepTheirOwnHoles) {
    // `stored` is the type that the file must end up with. It is larger than `type` where the
    // pixels leave no value free: bytes become PT_U16 and single bits PT_U2. CRF keeps bytes
    // although all 256 values are used, so its holes don't take a value.
    struct Case {
        const char* format;
        rstPixelType type, stored;
        std::optional<double> first;  // NoData value of the first band
        bool isFull = false;          // the pixels use all values of the type
    };
    for (const Case& one : {Case{"TIFF", PT_U8, PT_U8},
                            {"TIFF", PT_U8, PT_U16, {}, true},
                            {"TIFF", PT_S16, PT_S16, 99},
                            {"TIFF", PT_U1, PT_U2, {}, true},
                            {"TIFF", PT_F32, PT_F32},
                            {"IMAGINE Image", PT_U16, PT_U16},
                            {"COG", PT_U8, PT_U8},
                            {"netCDF", PT_S32, PT_S32},
                            {"CRF", PT_U8, PT_U8, {}, true}}) {
        SCOPED_TRACE(std::string(one.format) + ", pixels of type " + std::to_string(one.type));
        NewRaster shape = plain;
        shape.type = one.type;
        shape.bands = 3;
        shape.noDataOfBands = {one.first, {}, {}};
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int32_t band = 0; band < 3; ++band) {
            const Plane& plane = planes.emplace_back(owned.emplace_back(pattern(one.type, band)).plane());
            // i runs to 3071 and is cut to a byte, so each value from 0 to 255 comes up twelve
            // times. Single bits need no such step, as pattern() already has both values.
            for (size_t i = 0; one.isFull && one.type == PT_U8 && i < plane.size(); ++i)
                static_cast<uint8_t*>(plane.pixels)[i] = static_cast<uint8_t>(i);
            // The bands get further holes in different places: 0 to 99, 500 to 599 and 1000 to
            // 1099. One mask for all bands couldn't tell these apart.
            for (size_t i = 0; i < 100; ++i) plane.mask.clear(static_cast<size_t>(band) * 500 + i);
            // Pixels of the first band with the value 99 count as holes in the file, for example
            // number 157, so the expected plane needs them as holes too.
            if (band == 0 && one.first) maskNoData(plane, *one.first);
        }
        RasterWriter writer(path("old"), formatNamed(one.format), shape, true);
        // The bands come in reverse first, so the second call must make old holes valid and set
        // holes where there were pixels.
        writer.write(0, 0, std::vector(planes.rbegin(), planes.rend()));  // these pixels are overwritten
        writer.write(0, 0, planes);
        const auto saved = writer.finish();
        EXPECT_EQ(saved->info()->type(), one.stored);
        // The pixels are read in their original type, even if the file has a larger one. A value
        // chosen for the holes must not show up in a valid pixel.
        for (int32_t band = 1; band <= 3; ++band)
            EXPECT_EQ(differences(planes[static_cast<size_t>(band - 1)], readAll(*saved, band, one.type).plane()), 0);
        removeRasterFiles(path("old"));
    }
    EXPECT_EQ(listing(), std::set<std::string>());
}

// Lossy compression would change NoData values, so these files have a mask, even if a value marked the holes before.
TEST_F(RasterWriterTest, FilesThatChangePixelsKeepOneMask) {
    for (const auto& [format, option] : {std::pair("TIFF", "COMPRESS=JPEG"),
                                         {"TIFF", "COMPRESS=WEBP"},
                                         {"COG", "COMPRESS=JPEG"},
                                         {"JPEG", "QUALITY=90"},
                                         {"JP2", "QUALITY=20"}}) {
        SCOPED_TRACE(std::string(format) + ", " + option);
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (size_t band = 0; band < 3; ++band) {
            const Plane& plane = planes.emplace_back(owned.emplace_back(width, height, PT_U8).plane());
            fillPlane(plane, 100);
            plane.mask.setAll();
            // The bands lack the pixels 0 to 499, 100 to 599 and 200 to 699. Only 200 to 499 are
            // invalid in all three.
            for (size_t i = 0; i < 500; ++i) plane.mask.clear(band * 100 + i);
        }
        NewRaster shape = plain;
        shape.bands = 3;
        // Hides the fixture's method of the same name, because these files need the planes from
        // above and not the pattern.
        const auto write = [&](const char* name, const char* formatName) {
            RasterWriter writer(path(name), formatNamed(formatName), shape, true);
            writer.write(0, 0, planes);
            return writer.finish();
        };
        // A shared mask has a hole only where no band has a valid pixel. That leaves 300 holes,
        // the same in each band, and no NoData value beside the mask.
        const auto expectMask = [&](const RasterSource& saved) {
            EXPECT_FALSE(saved.info()->bands[0].noData);
            for (int32_t band = 1; band <= 3; ++band)
                EXPECT_EQ(planes[0].size() - readAll(saved, band).plane().mask.countValid(), 300u) << "band " << band;
        };
        // The holes are marked by a value in the lossless source, and the lossy copy must turn
        // that into a mask. After that the same is tried without a copy, with a NoData value and
        // without one.
        shape.noData = 0;
        const auto marked = write("marked.tif", "TIFF");
        expectMask(*saveRaster(*marked, path("copy.dat"), formatNamed(format), {.options = {option}, .replace = true}));
        shape.options = {option};
        expectMask(*write("a.dat", format));
        shape.noData.reset();
        expectMask(*write("a.dat", format));

        // Where white is NoData, red pixels have its value in the first band alone, and are valid.
        for (const Plane& plane : planes) {
            // The first band is 255 and invalid, the other two are 60 and valid, as if a reader
            // had taken 255 for NoData band by band. As two bands are valid, the pixel is, too.
            const bool isRed = &plane == &planes[0];
            fillPlane(plane, isRed ? 255 : 60);
            plane.mask.fill(0, plane.size(), !isRed);
        }
        shape.noData = 255;
        const OwnedPlane red = readAll(*write("a.dat", format), 1);
        EXPECT_TRUE(red.plane().mask.allValid());
        // Lossy compression doesn't return exactly 255. Above 200 is enough to show that the red
        // wasn't replaced as a hole.
        EXPECT_GT(static_cast<const uint8_t*>(red.plane().pixels)[0], 200);
    }
}

// A format keeps every pixel and its validity, or refuses the raster and leaves no file.
TEST_F(RasterWriterTest, FormatsKeepAllOrRefuse) {
    const std::map<std::string, int> kept{
        // The number of kept combinations. There are 15 pixel types, each with one band and a mask, or with three bands
        // and a NoData value.
        {"TIFF", 30}, {"COG", 30}, {"IMAGINE Image", 30}, {"CRF", 30},    {"ENVI", 30}, {"BSQ", 30}, {"BIP", 30},
        {"BIL", 20},  {"MRF", 22}, {"JP2", 14},           {"PNG", 7},     {"BMP", 4},   {"WEBP", 4}, {"ASC", 9},
        {"RST", 12},  {"HDF", 22}, {"NITF", 20},          {"netCDF", 22}, {"SAGA", 11}};
    // A wrong number means that a format now keeps more or less than before. Either may be
    // intended, and then the table has to change with it.
    for (const auto& [name, expected] : kept) {
        const RasterFormat format = formatNamed(name);
        int count = 0;
        for (rstPixelType type = PT_U1; type <= PT_CS32; ++type)
            for (const bool noData : {false, true}) {
                SCOPED_TRACE(name + ", pixels of type " + std::to_string(type) + (noData ? ", NoData" : ""));
                const std::string file = "out." + format.extension;
                NewRaster shape = plain;
                shape.type = type;
                shape.bands = noData ? 3 : 1;
                // 99 doesn't fit into fewer than 8 bits, but 1 fits even into a single bit.
                if (noData) shape.noData = type < PT_U8 ? 1 : 99;
                // With a NoData value in less than a byte, the pattern has no holes of its own.
                // Only the pixels with the value 1 are invalid.
                const bool holes = !noData || type >= PT_U8;
                try {
                    const auto source = write(file, name.c_str(), shape, false, holes);
                    for (int32_t band = 1; band <= shape.bands; ++band) {
                        const OwnedPlane original = pattern(type, band - 1, width, height, holes),
                                         read = readAll(*source, band, type);
                        // The pattern has valid pixels with the NoData value. They come back as
                        // holes, so they must be holes in the expected plane.
                        if (noData) maskNoData(original.plane(), *shape.noData);
                        EXPECT_EQ(differences(original.plane(), read.plane()), 0);
                    }
                    EXPECT_TRUE(source->info()->reference.sameAs(plain.reference));
                    // Reached only if nothing was refused. A format that changes pixels without an
                    // error still counts, but fails in the comparison above.
                    ++count;
                    removeRasterFiles(path(file));
                } catch (const Failure& failure) {
                    lastWords = failure.text();
                }
                // Tested after success and after refusal. After a refusal nothing is removed here,
                // so the writer must have cleaned up by itself.
                EXPECT_EQ(listing(), std::set<std::string>()) << lastWords;
            }
        EXPECT_EQ(count, expected) << name << ": " << lastWords;
    }
}

// finish() may come without any write(), and the raster must still have its full size.
TEST_F(RasterWriterTest, CreatesRastersWithLongRowsAndNoPixelsYet) {
    NewRaster shape = plain;
    shape.columns = 25000;
    for (const char* name : {"TIFF", "ENVI", "BIL", "BIP", "BSQ", "BMP", "CRF"}) {
        const RasterFormat format = formatNamed(name);
        const std::string file = path(format.name + "." + format.extension);
        EXPECT_EQ(RasterWriter(file, format, shape).finish()->info()->columns, 25000) << name;
    }
}

// If a format has a NoData value in its header, other programs don't look for a mask file. A raster without invalid
// pixels gets neither.
TEST_F(RasterWriterTest, TellsHolesWhereOthersLook) {
    for (const auto& [format, type] : {std::pair("IMAGINE Image", PT_F32),
                                       {"BIL", PT_S32},
                                       {"BIL", PT_F32},
                                       {"ENVI", PT_F64},
                                       {"ENVI", PT_U8},
                                       {"ASC", PT_F32},
                                       {"RST", PT_F32},
                                       {"MRF", PT_U16},
                                       {"PNG", PT_U8}})
        for (const bool holes : {true, false})
            for (const bool copied : {true, false}) {
                SCOPED_TRACE(std::string(format) + (holes ? ", holes" : "") + (copied ? ", copied" : ""));
                // The name is the same for the source's format in each round, so the files are
                // removed at the end of the round.
                const std::string name = "a." + formatNamed(format).extension;
                NewRaster shape = plain;
                shape.type = type;
                const OwnedPlane original = pattern(type, 0, width, height, holes);
                // Holes must be marked in the same way whether GDAL's dataset is copied from a
                // TIFF or the writer gets the planes directly. The TIFF is replaced each time.
                const auto saved =
                    copied ? saveRaster(*write("mask.tif", "TIFF", shape, true, holes), path(name), formatNamed(format))
                           : write(name, format, shape, false, holes);
                EXPECT_EQ(differences(original.plane(), readAll(*saved, 1, type).plane()), 0);
                // PNG is the only format of this list that is expected to have a mask file. The
                // others get a NoData value if there are holes, and neither of the two if there
                // are none.
                const bool hasMask = holes && std::string_view(format) == "PNG";
                EXPECT_EQ(saved->info()->bands[0].noData.has_value(), holes && !hasMask);
                EXPECT_EQ(fileExists(path(name + ".msk")), hasMask);
                saved->use([&](GDALDataset& dataset) {  // the file itself, without the system's corrections
                    GDALRasterBand& mask = *dataset.GetRasterBand(1)->GetMaskBand();
                    uint8_t hole = 0;
                    // Cell 10 of the first row is the first hole of the pattern. GDAL's masks have
                    // 0 for invalid and 255 for valid pixels.
                    ASSERT_EQ(mask.RasterIO(GF_Read, 10, 0, 1, 1, &hole, 1, 1, GDT_Byte, 0, 0, nullptr), CE_None);
                    EXPECT_EQ(hole, holes ? 0 : 255);
                });
                // Pyramids have masks of their own in GDAL, so holes could be marked in the full
                // raster and yet be missing in a smaller level.
                saved->buildPyramids(Resampling::nearest, 1);
                saved->use([&](GDALDataset& dataset) {
                    GDALRasterBand& level = *dataset.GetRasterBand(1)->GetOverview(0);
                    std::vector<uint8_t> mask(static_cast<size_t>(level.GetXSize()) *
                                              static_cast<size_t>(level.GetYSize()));
                    ASSERT_EQ(
                        level.GetMaskBand()->RasterIO(GF_Read, 0, 0, level.GetXSize(), level.GetYSize(), mask.data(),
                                                      level.GetXSize(), level.GetYSize(), GDT_Byte, 0, 0, nullptr),
                        CE_None);
                    // The level must have holes exactly if the raster has some. Their number
                    // depends on which cells were picked and isn't compared.
                    EXPECT_EQ(std::ranges::count(mask, 0) > 0, holes);
                });
                removeRasterFiles(path(name));
            }
}

// GDAL at most warns when values are clipped or rounded, or when a band makes others transparent.
TEST_F(RasterWriterTest, RefusesWhatComesBackChanged) {
    // `two` would turn its second band into opacity in a PNG, and `wide` has 16 bits, which the
    // formats below are expected to refuse.
    NewRaster two = plain, wide = plain;
    two.bands = 2;
    wide.type = PT_U16;
    const auto source = write("two.tif", "TIFF", two, false, false), large = write("wide.tif", "TIFF", wide);
    EXPECT_THROW(saveRaster(*source, path("a.png"), formatNamed("PNG")), Failure);
    EXPECT_THROW(saveRaster(*large, path("a.jpg"), formatNamed("JPEG")), Failure);
    EXPECT_THROW(saveRaster(*large, path("a.grb2"), formatNamed("GRIB")), Failure);
    // The three refused copies left no files, not even companions.
    EXPECT_EQ(listing(), (std::set<std::string>{"two.tif", "wide.tif"}));
    NewRaster classes = plain;
    classes.colors = {{0, 0, 0}, {255, 0, 0}, {0, 255, 0}};
    classes.colors.resize(256);  // TIFF palettes have 256 colours; the rest is black, like the first one
    const auto whole = write("a.tif", "TIFF", classes, false, false);
    // In `whole`, entry 0 and the entries from 3 on have the same colour. A format that finds
    // codes by their colours would mix them up, so the codes are compared and not the colours.
    for (const auto& [raster, name] : {std::pair(source, "b.mrf"), {whole, "b.grb2"}, {whole, "b.gpkg"}}) {
        const auto saved = saveRaster(*raster, path(name), *formatOfPath(name));
        EXPECT_EQ(differences(readAll(*raster, 1).plane(), readAll(*saved, 1, PT_U8).plane()), 0) << name;
    }
}

// The heights contain -5 and 0.25, and they are compared byte by byte, so even slight rounding
// when GRIB packs them would fail. Both are read as PT_F32, as the format may report another type.
TEST_F(RasterWriterTest, HeightsStayExactInGrib) {
    NewRaster heights = plain;
    heights.type = PT_F32;
    const auto source = write("a.tif", "TIFF", heights, false, false),
               saved = saveRaster(*source, path("a.grb2"), formatNamed("GRIB"));
    EXPECT_EQ(differences(readAll(*source, 1).plane(), readAll(*saved, 1, PT_F32).plane()), 0);
}

// Three bands of bytes without colorRoles are taken for red, green and blue. Without that, viewers
// could show them as three unrelated bands.
TEST_F(RasterWriterTest, NewPhotosAreInColor) {
    NewRaster photo = plain;
    photo.bands = 3;
    for (const auto& [name, format] : {std::pair("a.tif", "TIFF"), {"a.mrf", "MRF"}}) {
        std::vector<int32_t> roles;
        const std::shared_ptr<const RasterInfo> made = write(name, format, photo)->info();
        for (const BandInfo& band : made->bands) roles.push_back(band.colorRole);
        EXPECT_EQ(roles, (std::vector<int32_t>{GCI_RedBand, GCI_GreenBand, GCI_BlueBand})) << format;
    }
}

// Copies one small raster in many ways: to other formats and types, in part, beyond its edge, from
// a CRF back to a TIFF, and with a progress function that stops the work. Later steps read files
// that earlier ones made, such as a.crf, so their order matters.
TEST_F(RasterWriterTest, SavesWhatItReads) {
    NewRaster shape = plain;
    shape.type = PT_U8;
    shape.colors = {{0, 0, 0}, {255, 0, 0}, {0, 255, 0}};
    const auto source = write("source.tif", "TIFF", shape);
    source->setStatistics(1, {0, 99, 50, 20});
    for (const auto& [file, format, type] : {std::tuple("a.img", "IMAGINE Image", PT_U8),
                                             {"a.png", "PNG", PT_U8},
                                             {"a.dat", "ENVI", PT_U8},
                                             {"a.crf", "CRF", PT_U8},
                                             {"b.tif", "TIFF", PT_F32},
                                             {"a.jp2", "JP2", PT_U16}}) {
        SCOPED_TRACE(file);
        const auto copy = saveRaster(*source, path(file), formatNamed(format), {.type = type});
        // The copy is read in its own type and the source in the requested one. As differences()
        // also compares types, the file must really have the requested type.
        EXPECT_EQ(differences(readAll(*source, 1, type).plane(), readAll(*copy, 1).plane()), 0);
        EXPECT_EQ(copy->info()->grid(), source->info()->grid());
        // The palette is expected only where the pixels stay bytes.
        if (type == PT_U8) {
            EXPECT_EQ(copy->colors(1).at(1), shape.colors[1]);
        }
    }
    // Copies of a part, made by GDAL and by the system itself.
    for (const auto& [file, format] : {std::pair("part.tif", "TIFF"), {"part.crf", "CRF"}}) {
        SCOPED_TRACE(file);
        const auto part = saveRaster(*source, path(file), formatNamed(format), {.part = CellWindow{5, 7, 20, 30}});
        OwnedPlane expected(20, 30, PT_U8);
        // The window starts at column 5, row 7, and has the size of the plane, so the cells are
        // taken over unchanged.
        source->read(1, {5, 7, 20, 30}, expected.plane());
        EXPECT_EQ(differences(expected.plane(), readAll(*part, 1).plane()), 0);
        // The corner moves by 5 * 20 m to the east and 7 * 20 m to the south: 500000 + 100 and
        // 4600000 - 140.
        EXPECT_EQ(part->info()->grid(), (GridGeometry{500100, 4599860, 20, 20, 20, 30}));
        EXPECT_FALSE(part->info()->bands[0].statistics);  // these describe the whole raster
    }
    // Columns 60 to 64 are asked for, but the last one is 63. A part that isn't completely inside
    // is refused and not cut.
    EXPECT_THROW(saveRaster(*source, path("x.tif"), formatNamed("TIFF"), {.part = CellWindow{60, 0, 5, 5}}), Failure);
    // Negative numbers stay negative in a wider type.
    shape = plain;
    // If the byte of -5 were taken as unsigned, it would become 251 in 16 bits.
    shape.type = PT_S8;
    const auto bytes = write("bytes.tif", "TIFF", shape);
    const auto wide = saveRaster(*bytes, path("wide.tif"), formatNamed("TIFF"), {.type = PT_S16});
    EXPECT_EQ(differences(readAll(*bytes, 1, PT_S16).plane(), readAll(*wide, 1).plane()), 0);
    // Values outside of the requested type are clamped to its range, even if the format only has a larger type.
    shape.type = PT_S16;
    const auto far = write("far.tif", "TIFF", shape);
    const OwnedPlane large(1, 1, PT_S16);
    // 900 is far above 127, the largest value of PT_S8. The result is read as PT_S16, so that
    // reading doesn't clamp it and hide a mistake.
    fillPlane(large.plane(), 900);
    large.plane().mask.setAll();
    far->write(1, 0, 0, large.plane());
    const auto clamped = saveRaster(*far, path("far.dat"), formatNamed("ENVI"), {.type = PT_S8});
    EXPECT_EQ(readAll(*clamped, 1, PT_S16).plane().as<int16_t>().at(0, 0), 127);
    // A copy from a block store keeps the mask.
    const auto again = saveRaster(*RasterSource::open(path("a.crf")), path("again.tif"), formatNamed("TIFF"));
    EXPECT_EQ(differences(readAll(*source, 1).plane(), readAll(*again, 1).plane()), 0);
    // A VRT has no pixels of its own but refers to other files, so it can't hold a copy.
    EXPECT_THROW(saveRaster(*source, path("x.vrt"), formatNamed("VRT")), Failure);
    // GDAL's own copying doesn't write masks in this format, though a mask file is possible.
    const auto holed = saveRaster(*source, path("x.rst"), formatNamed("RST"));
    EXPECT_EQ(differences(readAll(*source, 1).plane(), readAll(*holed, 1).plane()), 0);
    // Here there are no holes, so the same format must also work without a mask.
    saveRaster(*write("whole.tif", "TIFF", plain, false, false), path("whole.rst"), formatNamed("RST"));
    // Returning false from the progress function cancels the save. It ends with a Failure, and the
    // new name stays free.
    EXPECT_THROW(saveRaster(*source, path("y.tif"), formatNamed("TIFF"), {.progress = [](double) { return false; }}),
                 Failure);
    EXPECT_FALSE(fileExists(path("y.tif")));
    // Linux lists the open files of a process in this folder. The handle that reads the folder is
    // counted too, but both times alike.
    const auto openFiles = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); };
    const auto before = openFiles();
    // Now the function throws instead of returning false. The exception has to pass through the
    // copying, and files that are already open must still be closed on the way.
    EXPECT_THROW(saveRaster(*source, path("y.tif"), formatNamed("TIFF"),
                            {.progress = [](double) -> bool { fail(E_CANCELLED, "Cancelled by the host."); }}),
                 Failure);
    EXPECT_EQ(openFiles(), before) << "what was written is closed";
}

// With tiles of 256 x 256 cells, the file would be 256 times as large.
TEST_F(RasterWriterTest, SavesLongRastersWithoutFilling) {
    // `most` is the largest file size allowed in bytes. The pixels alone take 3 MB. Full tiles of
    // 256 x 256 would take 768 MB, as each would have only one column or row of real cells.
    for (const auto& [columns, rows, most] : {std::tuple(1, 3000000, 3100000), {3000000, 1, 49000000}}) {
        NewRaster shape = plain;
        shape.columns = columns;
        shape.rows = rows;
        const std::string file = path(std::to_string(columns) + ".tif");
        RasterWriter writer(file, formatNamed("TIFF"), shape);
        const OwnedPlane end(1, 1, PT_U8);
        *static_cast<uint8_t*>(end.plane().pixels) = 9;
        end.plane().mask.setAll();
        // Only the very last cell is written, so it's also seen whether the place of a cell far
        // out is computed correctly.
        writer.write(columns - 1, rows - 1, std::vector{end.plane()});
        writer.finish();
        // The size is taken after finish(), when the data is in the file.
        EXPECT_LT(std::filesystem::file_size(file), static_cast<uintmax_t>(most));
        const OwnedPlane read(1, 1, PT_U8);
        RasterSource::open(file)->read(1, {columns - 1.0, rows - 1.0, 1, 1}, read.plane());
        EXPECT_EQ(*static_cast<uint8_t*>(read.plane().pixels), 9);
    }
}

// GDAL can neither add a mask nor change pixels if the file is a single long strip.
TEST_F(RasterWriterTest, KeepsTheHolesOfLongProfiles) {
    // From one to 20 columns and up to 32769 rows: so narrow that thousands of rows would fit into
    // one strip.
    for (const auto& [columns, rows] : {std::pair(1, 2001), {20, 3000}, {2, 32769}}) {
        NewRaster shape = plain;
        shape.columns = columns;
        shape.rows = rows;
        const std::string file = path(std::to_string(columns) + ".tif");
        const OwnedPlane cells(columns, rows, PT_U8);
        cells.plane().mask.setAll();
        // Only the last cell is a hole, so the mask must reach down to the very end of the file.
        cells.plane().mask.clear(cells.plane().size() - 1);
        RasterWriter writer(file, formatNamed("TIFF"), shape);
        writer.write(0, 0, std::vector{cells.plane()});
        writer.finish();
        const OwnedPlane read(columns, rows, PT_U8);
        RasterSource::open(file)->read(1, {0, 0, double(columns), double(rows)}, read.plane());
        EXPECT_TRUE(read.plane().mask.isValid(0));
        EXPECT_FALSE(read.plane().mask.isValid(read.plane().size() - 1));
    }
}

// If blocks contained all bands, reading or changing one would affect all.
TEST_F(RasterWriterTest, KeepsManyBandsApart) {
    for (const auto& [bands, layout] : {std::pair(3, "PIXEL"), {300, "BAND"}}) {
        NewRaster shape = plain;
        shape.bands = bands;
        // No pixels are needed, as the layout of the blocks is fixed when the file is created.
        const auto made = RasterWriter(path(std::to_string(bands) + ".tif"), formatNamed("TIFF"), shape).finish();
        // GDAL reports PIXEL if the values of all bands lie together for each pixel, as suits a
        // photo with 3 bands, and BAND if each band has its own blocks, as needed for 300.
        EXPECT_EQ(made->metadata("IMAGE_STRUCTURE").at("INTERLEAVE"), layout);
    }
}

// The error names the compression, and comes before anything is written. Another file that is being written isn't
// reported as damaged.
TEST_F(RasterWriterTest, RefusesPackingsThatCantHoldThePixels) {
    // This writer stays unfinished while others fail. It is an optional so that it can be
    // destroyed before the folder is listed.
    std::optional<RasterWriter> other(std::in_place, path("other.tif"), formatNamed("TIFF"), plain);
    other->write(0, 0, std::array{pattern(PT_U8, 0).plane()});
    NewRaster shape = plain;
    shape.type = PT_U16;
    shape.columns = shape.rows = 600;
    const auto source = write("a.tif", "TIFF", shape);
    // True only if the work fails with exactly this message. Success and a failure with another
    // text both give false, so an error that appears later for a different reason doesn't pass.
    const auto isRefused = [&](const std::string& packing, const std::function<void()>& work) {
        try {
            work();
        } catch (const Failure& failure) {
            return failure.text().starts_with("The packing " + packing + " can't hold these pixels: ");
        }
        return false;
    };
    for (const std::string packing : {"JPEG", "WEBP", "CCITTFAX4"}) {
        SCOPED_TRACE(packing);
        shape.options = {"COMPRESS=" + packing};
        EXPECT_TRUE(isRefused(packing, [&] { write("b.tif", "TIFF", shape); }));
        // A copy may go another way than pixels from memory, and must give the same message.
        EXPECT_TRUE(isRefused(
            packing, [&] { saveRaster(*source, path("b.tif"), formatNamed("TIFF"), {.options = shape.options}); }));
    }
    // Pyramids are packed by themselves, so the packing of the raster being fine says nothing
    // about them.
    EXPECT_TRUE(isRefused("JPEG", [&] { source->buildPyramids(Resampling::bilinear, 2, "JPEG", 0); }));
    // The refusals in between didn't disturb the first writer: it can still finish, and its file
    // appears under its name.
    EXPECT_NO_THROW(other->finish());
    other.reset();
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif", "other.tif"}));
}

// A SAGA grid always has a NoData value.
TEST_F(RasterWriterTest, KeepsAllValuesInAGrid) {
    const OwnedPlane all = pattern(PT_U8, 0);
    for (const bool hasHole : {false, true}) {
        all.plane().mask.setAll();
        // All 256 values occur, so a byte has none left for holes. The grid needs a larger type,
        // or it would turn valid pixels into holes.
        for (size_t i = 0; i < all.plane().size(); ++i) static_cast<uint8_t*>(all.plane().pixels)[i] = i % 256;
        // Cell 300 has the value 44, which also occurs in valid cells.
        if (hasHole) all.plane().mask.clear(300);
        RasterWriter writer(path("a.tif"), formatNamed("TIFF"), plain, true);
        writer.write(0, 0, {&all.plane(), 1});
        writer.finish();
        // Many files have a NoData value that bytes can't have.
        if (!hasHole)
            GDALDatasetUniquePtr(GDALDataset::Open(path("a.tif").c_str(), GDAL_OF_UPDATE))
                ->GetRasterBand(1)
                ->SetNoDataValue(-9999);
        // The temporary dataset above is closed at the end of its statement, which writes -9999
        // into the file. Only then is the file opened here.
        const auto source = RasterSource::open(path("a.tif"));
        const auto saved = saveRaster(*source, path("a.sdat"), formatNamed("SAGA"), {.replace = true});
        // PT_U8 is requested because the grid may have a larger type, in which the same values
        // would count as different.
        EXPECT_EQ(differences(all.plane(), readAll(*saved, 1, PT_U8).plane()), 0) << hasHole;
    }
}

// Some formats always have a geotransform. Their drivers choose one, flip the raster or refuse it, unless the transform
// of its pixel coordinates is written.
TEST_F(RasterWriterTest, KeepsRastersWithoutAPlaceWhereFormatsAlwaysHaveOne) {
    NewRaster shape = plain;
    shape.type = PT_S16;
    shape.reference = {};
    // With this grid the centre of column c is at x = c and the centre of row r at y = -r. So the
    // coordinates are the pixel coordinates themselves.
    const GridGeometry cells{-0.5, 0.5, 1, 1, width, height};
    shape.transform = transformOf(cells);
    const auto unplaced = write("a.tif", "TIFF", shape, false, false);
    // The writer takes such a transform as the lack of a place, and a TIFF, which can do without
    // one, has none.
    EXPECT_FALSE(unplaced->info()->transform);
    const OwnedPlane all = readAll(*unplaced, 1);
    for (const char* name : {"ASC", "RST", "SAGA"}) {
        const auto made = write("a." + formatNamed(name).extension, name, shape, true, false);
        EXPECT_EQ(differences(all.plane(), readAll(*made, 1, PT_S16).plane()), 0) << name;
        // Where the format insists on a transform, it must be that of the pixel coordinates, so
        // that the grid is the same as without one.
        EXPECT_EQ(made->info()->grid(), cells) << name;
    }
    // These come from a raster that has no transform at all, so here the copy has to supply one.
    for (const char* name : {"SAGA", "GPKG"}) {
        const auto copy = saveRaster(*unplaced, path("b." + formatNamed(name).extension), formatNamed(name));
        EXPECT_EQ(differences(all.plane(), readAll(*copy, 1, PT_S16).plane()), 0) << name;
        EXPECT_EQ(copy->info()->grid(), cells) << name;
    }
    shape.bands = 3;
    const auto bands = saveRaster(*write("c.tif", "TIFF", shape, false, false), path("c.nc"), formatNamed("netCDF"));
    // Band 3 of the file is pattern number 2. If the driver had flipped the rows, the pixels would
    // differ.
    EXPECT_EQ(differences(pattern(PT_S16, 2, width, height, false).plane(), readAll(*bands, 3, PT_S16).plane()), 0);
    EXPECT_EQ(bands->info()->grid(), cells);
    EXPECT_FALSE(bands->info()->reference.isKnown());
    // These are real coordinates, though their reference is unknown. They must be kept as they
    // are, and no reference may be invented for them.
    shape.transform = transformOf({500000, 5000000, 10, 10, width, height});  // metres of an unknown map
    const auto placed = saveRaster(*write("d.tif", "TIFF", shape, false, false), path("d.nc"), formatNamed("netCDF"));
    EXPECT_EQ(placed->info()->transform, shape.transform);
    EXPECT_FALSE(placed->info()->reference.isKnown());
}

// A value that is NoData in one band is valid in another.
TEST_F(RasterWriterTest, CopiesBandsOfDifferentNoData) {
    NewRaster shape = plain;
    shape.bands = 2;
    const auto source = write("a.crf", "CRF", shape);
    // Only the first band gets the value, after the file was made. The second one has a valid 15
    // in pixel 2, since 2 * 7 + 1 is 15, and must keep it in the copy.
    source->setNoData(1, 15);
    const auto copy = saveRaster(*source, path("b.crf"), formatNamed("CRF"));
    for (int32_t band : {1, 2}) EXPECT_EQ(differences(readAll(*source, band).plane(), readAll(*copy, band).plane()), 0);
}

// A VRT joins a band of bytes and a band of floats, as files of one type can't do. A copy needs a
// type that holds both, or -5 and 0.25 of the second band would be lost.
TEST_F(RasterWriterTest, KeepsTheValuesOfBandsOfSeveralTypes) {
    NewRaster floats = plain;
    floats.type = PT_F32;
    write("1.tif", "TIFF", plain, false, false);
    write("2.tif", "TIFF", floats, false, false);
    std::string text =
        "<VRTDataset rasterXSize=\"" + std::to_string(width) + "\" rasterYSize=\"" + std::to_string(height) + "\">";
    // The number is used twice: as the band of the VRT and as the name of the TIFF that supplies
    // its pixels.
    for (const auto& [band, type] : {std::pair("1", "Byte"), std::pair("2", "Float32")})
        text += std::string("<VRTRasterBand band=\"") + band + "\" dataType=\"" + type +
                "\"><SimpleSource><SourceFilename relativeToVRT=\"1\">" + band +
                ".tif</SourceFilename><SourceBand>1</SourceBand></SimpleSource></VRTRasterBand>";
    replaceFile(path("both.vrt"), text + "</VRTDataset>");
    const auto both = RasterSource::open(path("both.vrt"));
    for (const char* format : {"TIFF", "CRF"}) {
        const auto saved = saveRaster(*both, path(std::string("saved") + format), formatNamed(format));
        // Both sides are read as PT_F32, so it doesn't matter which type each band has in the
        // file.
        for (const int32_t band : {1, 2})
            EXPECT_EQ(differences(readAll(*both, band, PT_F32).plane(), readAll(*saved, band, PT_F32).plane()), 0)
                << format << ", band " << band;
    }
}

// Invalid pixels stay invalid, even if the type can't have the NoData value, or the file has no mask.
TEST_F(RasterWriterTest, KeepsHolesWhereNothingMarksThem) {
    NewRaster shape = plain;
    shape.type = PT_F32;
    shape.noData = -9999;
    const auto source = write("f.tif", "TIFF", shape);
    const auto narrow = saveRaster(*source, path("u.tif"), formatNamed("TIFF"), {.type = PT_U8});
    // The pattern's holes are at 10, 21, 32 and so on. They must be holes in bytes, too, though
    // -9999 can't be stored there.
    for (size_t i = 0; i < 100; ++i)
        EXPECT_EQ(readAll(*narrow, 1).plane().mask.isValid(i), i < 10 || i % 11 != 10) << i;

    for (const auto& [file, format] :
         {std::pair("b.tif", "TIFF"), {"b.dat", "ENVI"}, {"b.img", "IMG"}, {"b.crf", "CRF"}}) {
        SCOPED_TRACE(file);
        shape = plain;
        // The file is created without a mask or a NoData value, so the first invalid pixel comes
        // as a surprise when it is written later.
        shape.hasHoles = false;
        const auto edited = write(file, format, shape, false, false);
        // A plane of one cell gets no hole from pattern(), hence the next line.
        const OwnedPlane one = pattern(PT_U8, 1, 1, 1);
        one.plane().mask.clear(0);
        edited->write(1, 3, 2, one.plane());
        // Column 3 of row 2 has the index 2 * 64 + 3 = 131. It must be the first hole: cells
        // before it stay valid.
        EXPECT_EQ(readAll(*edited, 1).plane().mask.nextInvalid(0), 2u * width + 3);
        edited->flush();
        // The same is tested with a newly opened source, so the mark must be in the files and not
        // only in memory. One of 3072 pixels is missing.
        EXPECT_EQ(readAll(*RasterSource::open(path(file)), 1).plane().mask.countValid(), size_t{width} * height - 1);
    }
}

// Only the second band has invalid pixels. Either its NoData value is valid in the first band, or it has no such value
// and the only invalid pixel is the last one.
TEST_F(RasterWriterTest, MarksHolesInOneBandAlone) {
    for (const bool hasValue : {true, false}) {
        NewRaster shape = plain;
        shape.bands = 2;
        shape.columns = 100;
        shape.rows = 700;
        // 1 is NoData in the second band, while the first band consists of valid ones only.
        if (hasValue) shape.noDataOfBands = {std::nullopt, 1};
        RasterWriter writer(path("a.tif"), formatNamed("TIFF"), shape, true);
        const OwnedPlane whole(100, 700, PT_U8), holed(100, 700, PT_U8);
        for (const OwnedPlane* plane : {&whole, &holed}) {
            fillPlane(plane->plane(), plane == &whole ? 1 : 2);
            plane->plane().mask.setAll();
        }
        // The hole is the last of 70000 pixels. Blocks that come earlier give no sign that a mask
        // will be needed.
        holed.plane().mask.clear(holed.plane().size() - 1);
        writer.write(0, 0, std::array{whole.plane(), holed.plane()});
        const auto source = writer.finish();
        EXPECT_EQ(differences(whole.plane(), readAll(*source, 1).plane()), 0);
        EXPECT_EQ(differences(holed.plane(), readAll(*source, 2).plane()), 0);
    }
}

// The last of four bands is only opacity if it is declared as such.
TEST_F(RasterWriterTest, TellsOpacityFromAFourthBand) {
    NewRaster shape = plain;
    shape.bands = 4;
    for (const bool alpha : {false, true}) {
        shape.hasAlpha = alpha;
        const auto file = write(alpha ? "rgba.tif" : "four.tif", "TIFF", shape);
        // The declaration must survive the way from TIFF to CRF and back to TIFF.
        const auto blocks = saveRaster(*file, path(alpha ? "rgba.crf" : "four.crf"), formatNamed("CRF"));
        const auto source = saveRaster(*blocks, path(alpha ? "rgba2.tif" : "four2.tif"), formatNamed("TIFF"));
        for (const auto& saved : {file, blocks, source}) EXPECT_EQ(saved->info()->bands[3].isAlpha, alpha);
        const OwnedPlane opacity = pattern(PT_U8, 3), read = readAll(*source, 1);
        for (size_t i = 0; i < read.plane().size(); ++i) {
            const bool opaque = static_cast<uint8_t*>(opacity.plane().pixels)[i] != 0;
            // If the fourth band is opacity, 0 makes the pixel invalid in the other bands. Pixel
            // 71 is such a case, as (71 * 7 + 3) % 100 is 0. In a plain fourth band, this is a
            // value like others.
            ASSERT_EQ(read.plane().mask.isValid(i), opacity.plane().mask.isValid(i) && (opaque || !alpha)) << i;
        }
    }
}

// All bands share a mask, which is created when the second band gets the first invalid pixel. The first band stays
// complete.
TEST_F(RasterWriterTest, SharesAMaskThatALaterBandNeeds) {
    NewRaster shape = plain;
    shape.bands = 2;
    shape.hasHoles = false;
    const auto source = write("a.tif", "TIFF", shape, false, false);
    const OwnedPlane whole = pattern(PT_U8, 0, width, height, false), holed = pattern(PT_U8, 1);
    // A list of planes goes to successive bands, here 1 and 2, in one call.
    source->write(1, 0, 0, std::array{whole.plane(), holed.plane()});
    EXPECT_EQ(differences(whole.plane(), readAll(*source, 1).plane()), 0);
}

// A NoData value is used until a valid pixel has it, in any part of the raster.
TEST_F(RasterWriterTest, LeavesAValueThatALaterPartHas) {
    NewRaster shape = plain;
    shape.bands = 2;
    shape.noData = 200;
    shape.noDataMayGo = true;
    for (const auto& [file, format] : {std::pair("a.tif", "TIFF"), {"a.img", "IMG"}, {"a.crf", "CRF"}}) {
        SCOPED_TRACE(file);
        // The pattern stays below 100, so 200 is free in the upper half, and its holes are marked
        // with that value at first.
        const OwnedPlane part = pattern(PT_U8, 0, width, height / 2);
        RasterWriter writer(path(file), formatNamed(format), shape);
        writer.write(0, 0, std::array{part.plane(), part.plane()});
        // Pixel 0 is valid and now has the NoData value. The writer can only notice this in the
        // second call, when the upper half has been taken already.
        static_cast<uint8_t*>(part.plane().pixels)[0] = 200;
        writer.write(0, height / 2, std::array{part.plane(), part.plane()});
        const OwnedPlane read = readAll(*writer.finish(), 2), below(width, height / 2, PT_U8);
        // The lower half is cut out because `part` has changed since it was written for the upper
        // one.
        copyPart(read.plane(), 0, height / 2, below.plane(), 0, 0, width, height / 2);
        EXPECT_EQ(differences(part.plane(), below.plane()), 0);
        // Both halves have the same holes. If those of the upper one had been forgotten in the
        // change to a mask, more pixels would be valid.
        EXPECT_EQ(read.plane().mask.countValid(), 2 * part.plane().mask.countValid());
    }
}

// The NoData value comes from a raster with a larger type, and doesn't fit into this one.
TEST_F(RasterWriterTest, HasNoValueThatItsTypeCantHold) {
    // Bytes have no -9999. If it were clamped to 0 instead, valid zeros would become holes.
    NewRaster shape = plain;
    shape.noData = -9999;
    shape.noDataMayGo = true;
    shape.hasHoles = false;
    for (const auto& [file, format] : {std::pair("a.tif", "TIFF"), {"a.img", "IMG"}}) {
        RasterWriter writer(path(file), formatNamed(format), shape);
        // The pattern contains zeros, and all of its pixels are valid.
        const OwnedPlane all = pattern(PT_U8, 0, width, height, false);
        writer.write(0, 0, std::array{all.plane()});
        const auto made = writer.finish();
        EXPECT_FALSE(made->info()->bands[0].noData) << file;
        EXPECT_TRUE(readAll(*made, 1).plane().mask.allValid()) << file;
    }
}

// Palettes for 16 bits are padded with black. One format needs different colours, and the other has 8-bit palettes
// only.
TEST_F(RasterWriterTest, KeepsCodesOfLongPalettes) {
    NewRaster shape = plain;
    // All 65536 entries are the same opaque black, so a code can't be recovered from its colour.
    shape.colors.assign(1 << 16, {0, 0, 0, 255});
    for (const char* format : {"GPKG", "PNG"})
        for (const rstPixelType type : {PT_U8, PT_U16}) {
            shape.type = type;
            const auto source = write("a", format, shape, true, false);
            // The codes are read in the type of the file, so widening or narrowing it would count
            // as a difference, too.
            EXPECT_EQ(differences(pattern(type, 0, width, height, false).plane(), readAll(*source, 1).plane()), 0)
                << format << type;
        }
}

// A GeoPackage has no mask beside its pixels. Holes are marked by a free value, or else by the opacity of a picture.
// Changes leave the rest of their tiles as it was.
TEST_F(RasterWriterTest, KeepsPixelsAndHolesInGeoPackages) {
    constexpr int32_t columns = 33, rows = 20, dotColumn = 7, dotRow = 1;  // GDAL has only two tiles for such a row
    // `values` is how many different numbers the pixels have. With 256 in bytes, none is left to
    // mark holes.
    struct Case {
        rstPixelType type;
        int32_t bands;
        int values;
        std::optional<double> noData = {};
        const char* tiles = "TILE_FORMAT=PNG";
    };
    // With tiles of 16 cells, 33 columns leave a third tile with one column, and 20 rows leave a
    // second row of tiles with 4 rows.
    for (const auto& [type, bands, values, noData, tiles] : {Case{PT_U8, 1, 100},
                                                             {PT_U8, 3, 100},
                                                             {PT_U8, 1, 256},
                                                             {PT_U8, 3, 256},
                                                             {PT_U8, 3, 100, 255, "TILE_FORMAT=JPEG"},
                                                             {PT_U16, 1, 100},
                                                             {PT_S16, 1, 100, -9999}}) {
        SCOPED_TRACE(std::to_string(type) + ", " + std::to_string(bands) + " bands, " + std::to_string(values) +
                     " values, " + tiles);
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int32_t band = 0; band < bands; ++band) {
            planes.push_back(owned.emplace_back(pattern(type, band, columns, rows)).plane());
            visitPlane(planes.back(), [&](auto view) {
                using T = typename decltype(view)::Value;
                // 7 has no common factor with 100 or 256, so the 660 cells go through all values.
                // With 256 of them, each byte value is taken.
                for (size_t i = 0; i < view.size(); ++i)
                    view.pixels[i] = static_cast<T>((i * 7 + static_cast<size_t>(band)) % values);
                // This valid pixel has the value that was chosen for holes at first.
                if (!noData) view.pixels[0] = static_cast<T>(FreeValue(type).ofType().value());
            });
        }
        NewRaster shape = plain;
        shape.columns = columns;
        shape.rows = rows;
        shape.type = type;
        shape.bands = bands;
        shape.noData = noData;
        shape.options = {"BLOCKSIZE=16", tiles};
        RasterWriter writer(path("a.gpkg"), formatNamed("GPKG"), shape, true);
        writer.write(0, 0, planes);
        const auto made = writer.finish();
        // Compares the whole raster after each step, so that changes to neighbouring cells are
        // found as well as wrong ones.
        const auto expectAll = [&](const char* state) {
            for (int32_t band = 0; band < bands; ++band)
                EXPECT_EQ(differences(planes[static_cast<size_t>(band)], readAll(*made, band + 1).plane()), 0) << state;
        };
        expectAll("new");
        const OwnedPlane dot(1, 1, type);
        // First the first band is changed alone, then all bands together. A tile may contain all
        // bands as a picture, so changing one must not touch the others. With one band, both
        // rounds do the same.
        for (const size_t count : {size_t{1}, planes.size()}) {
            // The value is 51 in the first round and 53 for three bands, so the second one really
            // changes something.
            fillPlane(dot.plane(), static_cast<double>(50 + count));
            dot.plane().mask.setAll();
            made->write(1, dotColumn, dotRow, std::vector(count, dot.plane()));
            made->flush();
            // Carries the change over to the expected planes. The cell has the index 40 and was
            // valid before, so its mask stays as it is.
            for (size_t band = 0; band < count; ++band)
                std::memcpy(
                    static_cast<uint8_t*>(planes[band].pixels) + (dotRow * columns + dotColumn) * bytesPerPixel(type),
                    dot.plane().pixels, static_cast<size_t>(bytesPerPixel(type)));
            expectAll("changed");
        }
    }
}

// In signed integers, a GeoPackage can mark holes by the lowest value only.
TEST_F(RasterWriterTest, SavesHeightsInGeoPackages) {
    NewRaster shape = plain;
    shape.type = PT_S16;
    shape.noData = -9999;
    const auto made = RasterWriter(path("a.gpkg"), formatNamed("GPKG"), shape).finish();
    // The writer replaces the requested -9999 by the one value that the format allows for signed
    // 16-bit integers.
    EXPECT_EQ(made->info()->bands[0].noData, -32768);
    const OwnedPlane lowest = pattern(PT_S16, 0);
    // Valid pixels now have the very value that must mark the holes. The raster can't be kept as
    // it is, and finish() refuses it.
    fillPlane(lowest.plane(), -32768);
    RasterWriter writer(path("b.gpkg"), formatNamed("GPKG"), shape);
    writer.write(0, 0, {&lowest.plane(), 1});
    EXPECT_THROW(writer.finish(), Failure);

    // Without holes the raster has no NoData value, and a later attempt to set another one is
    // refused without a trace in info().
    shape.noData.reset();
    const auto whole = write("c.gpkg", "GPKG", shape, false, false);
    EXPECT_THROW(whole->setNoData(1, 5), Failure);
    EXPECT_FALSE(whole->info()->bands[0].noData);
}

// Companions that bear the full name of the new file would be taken for its own, with old
// statistics, pyramids or holes, so they go. a.tiff only starts with the same letters and is left
// alone.
TEST_F(RasterWriterTest, TakesNothingFromAnEarlierRasterOfItsName) {
    for (const char* file : {"a.tif.aux.xml", "a.tif.ovr", "a.tif.msk", "a.tiff"}) std::ofstream(path(file)) << "old";
    write("a.tif", "TIFF", plain);
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif", "a.tiff"}));
}

// Some formats believe world files more than their companions: those of rasters beside them, and forgotten ones.
TEST_F(RasterWriterTest, LiesWhereItBelongsBesideOtherWorldFiles) {
    // The six lines of a world file are: cell width, two rotations, cell height, and x and y of
    // the upper left cell's centre. These say 7.5 and 8.5, far from the place of `plain`.
    const std::string elsewhere = "1\n0\n0\n-1\n7.5\n8.5\n";
    // `isOwn` tells whether the world file counts as the raster's own. If not, it may belong to a
    // neighbour with the same stem and must survive everything.
    for (const auto& [name, worldFile, isOwn] : {std::tuple("map.png", "map.wld", false),
                                                 {"map.gif", "map.WLD", false},
                                                 {"map.bmp", "map.wld", false},
                                                 {"map.png", "map.pgw", true},
                                                 {"old.png", "old.PGW", true}}) {
        SCOPED_TRACE(worldFile);
        const std::string format = formatOfPath(name)->name;
        // The order matters: the moved raster is removed again, so the name is free for "written",
        // and its result is what "replaced" then replaces.
        for (const std::string_view how : {"moved", "written", "replaced"}) {
            SCOPED_TRACE(how);
            // Written anew for each way, since removing a raster also removes world files of its
            // own.
            std::ofstream(path(worldFile)) << elsewhere;
            const bool isMoved = how == "moved";
            write(isMoved ? "a" : name, format.c_str(), plain, how == "replaced", false);
            if (isMoved) moveRasterFiles(path("a"), path(name));
            const auto info = RasterSource::open(path(name))->info();
            // The place must come from `plain`. areSamePlace() is used instead of ==, as text in
            // companions can round the numbers.
            EXPECT_TRUE(info->transform && areSamePlace(*info->transform, *plain.transform, width, height));
            if (isMoved) removeRasterFiles(path(name));
        }
        if (!isOwn) {
            EXPECT_EQ(readFile(path(worldFile)), elsewhere);
        }
        removeRasterFiles(path(name));
    }
    // Other formats believe their own headers. So the file isn't even opened, and may be damaged.
    std::ofstream(path("map.wld")) << elsewhere;
    // These three bytes are only the beginning of a TIFF header. Any attempt to open the file
    // would fail, and the move with it.
    std::ofstream(path("cut.tif")) << "II*";
    moveRasterFiles(path("cut.tif"), path("map.tif"));
}

// GDAL describes the bands of the draft in a file of its own.
TEST_F(RasterWriterTest, LeavesNothingOfADraft) {
    NewRaster shape = plain;
    shape.bands = 3;
    // The first entry describes the raster itself and is empty. The bands follow from the second
    // one on.
    shape.descriptions = {{}, {.name = "red"}, {.name = "green"}, {.name = "blue"}};
    write("a.jpg", "JPEG", shape);
    // The names of the bands are in the companion of the final file. A companion named after the
    // draft would be a third entry.
    EXPECT_EQ(listing(), (std::set<std::string>{"a.jpg", "a.jpg.aux.xml"}));
}

// For some formats GDAL copies a finished draft at the end, which takes minutes for large rasters.
TEST_F(RasterWriterTest, StopsWhileADraftIsCopied) {
    for (const char* format : {"COG", "NITF", "PNG"}) {
        RasterWriter writer(path("a.x"), formatNamed(format), plain);
        writer.write(0, 0, std::vector{pattern(PT_U8, 0, width, height, false).plane()});
        // Created after the pixels are written, so the question is first asked within finish(). It
        // is refused at once.
        const StillWanted asking([] { fail(E_CANCELLED, "Cancelled."); });
        EXPECT_THROW(writer.finish(), Failure) << format;
        EXPECT_FALSE(fileExists(path("a.x"))) << format;
    }
}

// All COG files have pyramids. Their cells mix 10 and 30 if these aren't codes, and holes don't grow.
TEST_F(RasterWriterTest, MakesPyramidsOfCloudOptimisedFilesByTheKindOfPixels) {
    // Each case has the type, the number of bands, an option, and whether cells are to be mixed.
    // Without an option, a single band of integers counts as codes, while photos and floats are
    // averaged. An option overrides this, whichever of the two names it has.
    const std::tuple<rstPixelType, int32_t, const char*, bool> cases[] = {
        {PT_U16, 1, "", false}, {PT_U16, 1, "OVERVIEW_RESAMPLING=AVERAGE", true},
        {PT_U8, 3, "", true},   {PT_U8, 3, "RESAMPLING=NEAREST", false},
        {PT_F32, 1, "", true},  {PT_F32, 1, "OVERVIEW_RESAMPLING=CUBIC", true}};
    for (const auto& [type, bands, option, mixes] : cases) {
        NewRaster shape = plain;
        shape.columns = shape.rows = 256;
        shape.type = type;
        shape.bands = bands;
        shape.options = {"BLOCKSIZE=128"};
        if (*option) shape.options.push_back(option);
        if (type == PT_F32) shape.noData = NAN;
        const OwnedPlanes planes(256, 256, static_cast<size_t>(bands), type);
        for (const Plane& plane : planes) {
            plane.mask.setAll();
            visitPlane(plane, [&](auto view) {
                // The width is even, so the columns alternate between 30 and 10. The mean of two
                // neighbours is 20, which no original cell has.
                for (size_t i = 0; i < view.size(); ++i)
                    view.pixels[i] = static_cast<typename decltype(view)::Value>(i % 2 ? 10 : 30);
            });
            // The columns 0, 8, 16 and so on are holes. A pyramid cell then covers one invalid and
            // one valid column, and must be valid.
            for (size_t i = 0; type == PT_F32 && i < plane.size(); i += 8) plane.mask.clear(i);
        }
        RasterWriter writer(path("cog.tif"), formatNamed("COG"), shape, true);
        writer.write(0, 0, planes);
        const auto made = writer.finish();
        // 256 cells are halved once to 128, which is the size of a block, so there is one level.
        ASSERT_EQ(made->info()->bands[0].pyramids.size(), 1u);
        // Half the resolution is requested, exactly that of the pyramid.
        const OwnedPlane level(128, 128, PT_F32);
        made->read(1, {0, 0, 256, 256}, level.plane());
        EXPECT_TRUE(level.plane().mask.allValid()) << type << option;
        // Cell 65 covers the columns 130 and 131 with 30 and 10, and neither is a hole. It is 20
        // if they were mixed, and 10 or 30 if one was picked.
        EXPECT_EQ(level.plane().as<float>().at(65, 65) == 20, mixes) << type << option;
    }
}

// GDAL compresses a tile of JPEG 2000 while it reads the next one, which takes longer here.
TEST_F(RasterWriterTest, StopsWhileAJpeg2000IsRead) {
    NewRaster shape = plain;
    shape.columns = 8192;
    shape.rows = 4096;
    // Blocks without data are left out of the file, so it stays small though it has 33 million
    // cells.
    shape.options = {"SPARSE_OK=TRUE"};
    RasterWriter(path("large.tif"), formatNamed("TIFF"), shape).finish();
    // Each cell of this raster is the average of 4 x 4 cells of the large one, so reading a tile
    // takes longer than compressing it.
    std::ofstream(path("small.vrt"))
        << R"(<VRTDataset rasterXSize="2048" rasterYSize="1024"><VRTRasterBand dataType="Byte" band="1">
              <SimpleSource resampling="average"><SourceFilename relativeToVRT="1">large.tif</SourceFilename>
              <SrcRect xOff="0" yOff="0" xSize="8192" ySize="4096"/>
              <DstRect xOff="0" yOff="0" xSize="2048" ySize="1024"/></SimpleSource></VRTRasterBand></VRTDataset>)";
    // The function agrees as long as nothing is done and refuses at the first sign of progress.
    // The refusal thus comes while tiles are being read.
    EXPECT_THROW(saveRaster(*RasterSource::open(path("small.vrt")), path("a.jp2"), formatNamed("JP2"),
                            {.progress = [](double done) { return done == 0; }}),
                 Failure);
}

// Cloud stores only take complete files. GDAL's memory file system behaves like one.
TEST_F(RasterWriterTest, SendsWhatGoesIntoAStore) {
    // Paths below /vsimem/ are kept in memory by GDAL. They don't go through the operating system,
    // so the test folder doesn't contain them.
    const std::string target = "/vsimem/bucket/a.png";
    const auto send = [&](bool replace) {
        RasterWriter writer(target, formatNamed("PNG"), plain, replace);
        writer.write(0, 0, {&pattern(PT_U8, 0).plane(), 1});
        return writer.finish();
    };
    // Pyramids of an earlier raster, while the raster itself is gone. They don't count as an
    // existing raster, so the first send() works without `replace`, but they must be deleted.
    files::write(target + ".ovr", "of an earlier one");
    const auto source = send(false);
    EXPECT_EQ(differences(pattern(PT_U8, 0).plane(), readAll(*source, 1).plane()), 0);
    EXPECT_TRUE(source->info()->reference.sameAs(plain.reference));  // from the companion file
    EXPECT_FALSE(files::exists(target + ".ovr"));
    EXPECT_THROW(send(false), Failure);
    EXPECT_NO_THROW(send(true));
    // Files in GDAL's memory outlive the test, unlike those in its folder.
    files::remove("/vsimem/bucket");
}

// Source and target are the same file. The pixels must be read from the old file until the new one
// is finished, and only then may it take over the name.
TEST_F(RasterWriterTest, SavesOverItsOwnSource) {
    const auto source = write("a.tif", "TIFF", plain);
    // Read before the save, because afterwards the name leads to the new file.
    const OwnedPlane original = readAll(*source, 1);
    source->setStatistics(1, {7, 8, 9, 10});
    EXPECT_THROW(saveRaster(*source, path("a.tif"), formatNamed("TIFF")), Failure);
    const auto saved = saveRaster(*source, path("a.tif"), formatNamed("TIFF"), {.type = PT_U16, .replace = true});
    EXPECT_EQ(saved->info()->type(), PT_U16);
    // The values don't change when bytes become PT_U16, so the stored statistics still hold and
    // are taken over.
    EXPECT_EQ(saved->info()->bands[0].statistics, (StoredStatistics{7, 8, 9, 10}));
    EXPECT_EQ(differences(original.plane(), readAll(*saved, 1, PT_U8).plane()), 0);
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif"}));
}

// A process runs out of disk space, lacks access rights or is killed. The old raster stays as it was.
TEST_F(RasterWriterTest, LosesNothingInTrouble) {
    // 2.25 MB or more of pixels, so the limits below are reached even by formats that compress a
    // little.
    NewRaster large = plain;
    large.columns = large.rows = 1500;
    for (const auto& [file, format] : {std::pair("old.tif", "TIFF"),
                                       {"old.img", "IMAGINE Image"},
                                       {"old.crf", "CRF"},
                                       {"old.dat", "ENVI"},
                                       {"old.png", "PNG"}}) {
        SCOPED_TRACE(file);
        const OwnedPlane original = readAll(*write(file, format, plain), 1);
        const std::set<std::string> before = listing();
        // Returns the child's exit status: 0 if the raster was replaced, 2 without access rights,
        // 3 after another failure. If a signal killed the child, it is the negative number of that
        // signal, which matches none of the expected values.
        const auto tryToReplace = [&](const std::function<void()>& trouble) {
            // The child makes trouble for itself only. Limits and user IDs that it gives up
            // couldn't be restored in the test process.
            const pid_t child = ::fork();
            if (child) {
                int status = 0;
                ::waitpid(child, &status, 0);
                return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
            }
            // The child leaves by _exit() in each case. Otherwise it would go on with the rest of
            // the tests and clean up the folder that the parent still uses.
            try {
                trouble();
                NewRaster shape = large;
                write(file, format, shape, true);
            } catch (const Failure& failure) {
                ::_exit(failure.code() == STG_E_ACCESSDENIED ? 2 : 3);
            }
            ::_exit(0);
        };
        for (const rlim_t bytes : {0, 8000})  // not enough for the header, or only for some pixels
            EXPECT_EQ(tryToReplace([bytes] {
                          // Writing past the limit raises SIGXFSZ, which would kill the process.
                          // When it is ignored, the write fails with an error instead, as on a
                          // full disk.
                          const rlimit little{bytes, bytes};
                          ::signal(SIGXFSZ, SIG_IGN);
                          ::setrlimit(RLIMIT_FSIZE, &little);
                      }),
                      3);
        EXPECT_EQ(listing(), before);
        // The folder can be read but gets no new files, so the draft of the new raster can't be
        // created.
        std::filesystem::permissions(path(""), std::filesystem::perms(0555));
        EXPECT_EQ(tryToReplace([&] {
                      // The superuser may write in spite of the permissions, so the child becomes
                      // an ordinary user first. Status 9 means that this failed and nothing was
                      // tested.
                      if (::getuid() == 0 && ::setuid(65534) != 0) ::_exit(9);
                      ::chdir("/");
                  }),
                  2);
        // Restored before the next round, which has to write here again.
        std::filesystem::permissions(path(""), std::filesystem::perms(0755));
        EXPECT_EQ(listing(), before);
        // Opened anew after all failures: the old raster still has its pixels and holes.
        EXPECT_EQ(differences(original.plane(), readAll(*RasterSource::open(path(file)), 1).plane()), 0);
    }
}

// Returns the exit status of a process that may write no further than to this place of any file: `whenFull` if the work fails.
int statusOnFullDisk(rlim_t place, const std::function<void()>& work, const std::function<int()>& whenFull) {
    // The limit can't be raised again by an ordinary process, so it is set in a child that ends
    // with the work.
    const pid_t child = ::fork();
    if (!child) {
        const rlimit little{place, place};
        ::signal(SIGXFSZ, SIG_IGN);
        ::setrlimit(RLIMIT_FSIZE, &little);
        // `whenFull` runs within the child, after the failure, so it can still examine what the
        // child has left open. Its result must fit into an exit status, and not be 0, which stands
        // for success.
        try {
            work();
        } catch (const Failure&) {
            ::_exit(whenFull());
        }
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    // Takes for granted that the child ended by itself. Statuses are cut to 8 bits.
    return WEXITSTATUS(status);
}

// GDAL reports no error when it could write only half of a companion. The header of a new TIFF file must not lead to a
// directory that was lost.
TEST_F(RasterWriterTest, AFullDiskKeepsTheOldDescription) {
    for (const bool isNew : {false, true}) {
        const auto source = write(isNew ? "new.tif" : "a.tif", "TIFF", plain);
        // These statistics are the old description that must survive the failed change.
        source->setStatistics(1, {1, 2, 3, 4});
        if (isNew) noteCreated(source->path(), {});
        // 5000 characters can't fit into any file that ends at byte 2000, whether the metadata
        // goes into the TIFF or into a companion.
        EXPECT_EQ(statusOnFullDisk(
                      2000, [&] { source->setMetadata("long", std::string(5000, 'x')); }, [] { return 3; }),
                  3);
        // Opened anew, so this is what the files say and not what `source` remembers.
        EXPECT_EQ(RasterSource::open(source->path())->info()->bands[0].statistics, (StoredStatistics{1, 2, 3, 4}));
        // GDAL opens the file directly here, to show that the TIFF itself is still readable.
        const GDALDatasetUniquePtr other(GDALDataset::Open(source->path().c_str()));
        EXPECT_TRUE(other) << isNew;
    }
}

// GDAL forgets a reference that it hasn't read when it moves a TIFF whose cells are points, as in many elevation models.
TEST_F(RasterWriterTest, NewTiffsOfPointsKeepTheirReferenceWhenTheyMove) {
    const auto source = write("a.tif", "TIFF", plain);
    noteCreated(source->path(), {.hasOpenHoles = false});
    const SpatialReference reference = SpatialReference::fromCode(32633);
    // The order is the point of this test: the reference is set first, then the cells become
    // points, then the raster moves. At the end the reference must still be there.
    source->setReference(reference);
    source->setMetadata("AREA_OR_POINT", "Point");
    source->setTransform({600'000, 5, 0, 5'000'000, 0, -5});
    EXPECT_TRUE(source->info()->reference.sameAs(reference));
}

// GDAL shows an unnamed reference for such a TIFF if it has none, and moves ground control points by a cell.
TEST_F(RasterWriterTest, NewTiffsStayInPlaceWhenTheirCellsBecomePoints) {
    NewRaster shape = plain;
    shape.reference = {};
    const auto unreferenced = write("a.tif", "TIFF", shape);
    // Ground points take the place of the transform. Each has a column, a row and the coordinates
    // there, for the four corners of a piece of 4 x 3 cells.
    shape.transform = std::nullopt;
    shape.groundPoints = {{0, 0, 500, 900}, {4, 0, 540, 901}, {0, 3, 501, 870}, {4, 3, 541, 872}};
    const auto scan = write("b.tif", "TIFF", shape);
    for (const auto& source : {unreferenced, scan}) {
        noteCreated(source->path(), {.hasOpenHoles = false});
        source->setMetadata("AREA_OR_POINT", "Point");
        // The unnamed reference that GDAL shows must not be passed on as a known one.
        EXPECT_FALSE(source->info()->reference.isKnown());
    }
    ASSERT_EQ(scan->info()->groundPoints.size(), 4u);
    // The first point was set at column 0. After a shift by a cell it would be at 1 or -1.
    EXPECT_EQ(scan->info()->groundPoints[0].column, 0);
}

// netCDF's library doesn't close a file that it can't complete.
TEST_F(RasterWriterTest, AFullDiskHasRoomAgainAfterAFailedCopy) {
    NewRaster large = plain;
    // 1 MB of pixels, twice the limit below, so the copy fails halfway.
    large.columns = large.rows = 1000;
    write("a.nc", "netCDF", large);
    const auto save = [&] { saveRaster(*RasterSource::open(path("a.nc")), path("b.nc"), formatNamed("netCDF")); };
    // Looks for open files without a name, that is, deleted ones. The system keeps their disk
    // space until they are closed, so a long-running process would lose that space with each
    // failed copy. Small files are ignored.
    const auto findFilesWithoutName = [] {
        struct stat facts;
        for (int handle = 0; handle < 1000; ++handle)
            if (::fstat(handle, &facts) == 0 && facts.st_nlink == 0 && facts.st_size >= 100'000) return 4;
        return 3;
    };
    // 3 means that the copy failed and nothing large stayed open. 4 would be a file that was left
    // open, and 0 a copy that succeeded in spite of the limit.
    EXPECT_EQ(statusOnFullDisk(500'000, save, findFilesWithoutName), 3);
}

// A child replaces the raster without pause until it is killed at various moments. Whenever that
// happens, the name must lead to a complete raster, whichever version it is.
TEST_F(RasterWriterTest, AKilledSaveLeavesTheOldOrTheNew) {
    write("a.tif", "TIFF", plain);
    for (int turn = 0; turn < 12; ++turn) {
        // The width alternates between 64 and 65 columns, since 65 - 64 % 64 is 65 and 65 - 65 %
        // 64 is 64. So successive versions differ, and the loop has no end of its own. The parent
        // waits 5 ms in the first turn and about 47 ms in the last, to hit different stages.
        const pid_t child = ::fork();
        if (!child)
            for (NewRaster shape = plain;; shape.columns = 65 - shape.columns % 64) write("a.tif", "TIFF", shape, true);
        ::usleep(5000 + 3777 * static_cast<unsigned>(turn));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        const auto source = RasterSource::open(path("a.tif"));
        // The number of columns tells which version was found, and the pattern follows from it. A
        // mixture of both would differ.
        const OwnedPlane expected = pattern(PT_U8, 0, source->info()->columns);
        ASSERT_EQ(differences(expected.plane(), readAll(*source, 1).plane()), 0);
    }
    write("a.tif", "TIFF", plain, true);  // this also deletes remains of killed processes
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif"}));
}

// editRasterFiles() hands a copy to the function. If the original changes meanwhile, it starts
// again with a new copy, so the function may run more than once and must be repeatable.
TEST_F(RasterWriterTest, EditsACopyAndKeepsWhatOthersWriteMeanwhile) {
    const auto source = write("a.tif", "TIFF", plain);
    // Sets one pixel in the first row and flushes, so that the change is in the file when this
    // returns.
    const auto put = [](RasterSource& target, int32_t column, uint8_t value) {
        const OwnedPlane pixel(1, 1, PT_U8);
        pixel.plane().as<uint8_t>().at(0, 0) = value;
        pixel.plane().mask.setAll();
        target.write(1, column, 0, pixel.plane());
        target.flush();
    };
    int turns = 0;
    editRasterFiles(path("a.tif"), [&](const std::string& copy) {
        put(*RasterSource::open(copy), 0, 99);
        // In the first turn only, the original is changed behind the back of the edit. Doing so in
        // each turn would make each copy outdated again.
        if (++turns == 1) put(*source, 1, 77);
    });
    // Two turns show that the change was noticed and that the second copy, which already had it,
    // was accepted.
    EXPECT_EQ(turns, 2);
    const OwnedPlane all = readAll(*RasterSource::open(path("a.tif")), 1);
    // Column 0 has the edit and column 1 the other change. Without the second turn, one of them
    // would have been lost.
    EXPECT_EQ(all.plane().as<uint8_t>().at(0, 0), 99);
    EXPECT_EQ(all.plane().as<uint8_t>().at(1, 0), 77);
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif"}));
}

// A raster is saved beside another one with the same stem. It is either refused, or the other raster still reads the
// same.
TEST_F(RasterWriterTest, LeavesOtherRastersTheirCompanions) {
    // `second` differs in its reference and its number of rows, so it would be noticed if its
    // companions took the place of the first one's.
    NewRaster first = plain, second = plain;
    second.reference = SpatialReference::fromCode(32632);
    second.rows = 40;
    // `elsewhere` gives the new raster the other reference. `isRefused` says that both would need
    // the same companion with different content.
    const struct {
        const char *there, *format, *saved, *savedAs;
        bool elsewhere, isRefused;
    } cases[] = {
        {"a.bil", "BIL", "a.bip", "BIP", false, true},   // both need a.hdr
        {"b.asc", "ASC", "b.bil", "BIL", true, true},    // both need b.prj
        {"c.asc", "ASC", "c.bil", "BIL", false, false},  // both need c.prj, with the same content
        {"d.bil", "BIL", "d.tif", "TIFF", true, false}, {"dem_001", "MRF", "dem_002", "MRF", true, false},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.saved);
        write(one.there, one.format, first, false, false);
        const OwnedPlane before = readAll(*RasterSource::open(path(one.there)), 1);
        const NewRaster& other = one.elsewhere ? second : first;
        if (one.isRefused) EXPECT_THROW(write(one.saved, one.savedAs, other, false, false), Failure);
        else EXPECT_TRUE(write(one.saved, one.savedAs, other, false, false)->info()->reference.sameAs(other.reference));
        const auto after = RasterSource::open(path(one.there));
        EXPECT_TRUE(after->info()->reference.sameAs(first.reference));
        EXPECT_EQ(differences(readAll(*after, 1).plane(), before.plane()), 0);
        // Removing the new raster must spare a companion that the first one also uses, such as
        // c.prj.
        if (!one.isRefused) removeRasterFiles(rasterNamed(path(one.saved)));
        // Read once more after the removal, when a lost header would make the raster unreadable.
        EXPECT_EQ(differences(readAll(*RasterSource::open(path(one.there)), 1).plane(), before.plane()), 0);
    }
}

// Goes through moving, copying and removing with companions of two kinds: those with the full name
// of the raster, like a.tif.xml, and those with its stem, like a.tfw. The second kind can be
// shared with other rasters, which is where files could be lost.
TEST_F(RasterWriterTest, MovesAllFilesOfARaster) {
    const auto make = [&](const std::string& name) {
        write(name, "TIFF", plain)->setStatistics(1, {1, 2, 3, 4});
        for (const char* end : {".xml", ".vat.dbf"}) std::ofstream(path(name + end)) << end;
        // The stem goes up to the last dot, so it is "2024.05" for 2024.05.tif.
        const std::string stem = name.substr(0, name.rfind('.'));
        for (const char* end : {".tfw", ".RPB", ".IMD"}) std::ofstream(path(stem + end)) << end;
    };
    const auto filesOf = [](const std::string& stem) {
        return std::set<std::string>{stem + ".tif", stem + ".tif.aux.xml", stem + ".tif.xml", stem + ".tif.vat.dbf",
                                     stem + ".tfw", stem + ".RPB",         stem + ".IMD"};
    };
    make("a.tif");
    ASSERT_EQ(listing(), filesOf("a"));
    moveRasterFiles(path("a.tif"), path("b.tif"));
    EXPECT_EQ(listing(), filesOf("b"));
    // The source stays, so both sets of files must be there afterwards.
    copyRasterFiles(path("b.tif"), path("A.tif"));  // names are case-sensitive
    std::set<std::string> both = filesOf("A");
    both.merge(filesOf("b"));
    EXPECT_EQ(listing(), both);
    // Both refuse to replace an existing raster, and the listing shows that neither had begun to
    // transfer files.
    EXPECT_THROW(moveRasterFiles(path("A.tif"), path("b.tif")), Failure);
    EXPECT_THROW(copyRasterFiles(path("A.tif"), path("b.tif")), Failure);
    EXPECT_EQ(listing(), both);
    EXPECT_EQ(RasterSource::open(path("A.tif"))->info()->bands[0].statistics, (StoredStatistics{1, 2, 3, 4}));

    write("c.img", "IMG", plain);
    // c.tif is free, but its companion c.RPB would overwrite the one of c.img. So the whole move
    // is refused.
    std::ofstream(path("c.RPB")) << "of c.img";
    EXPECT_THROW(moveRasterFiles(path("A.tif"), path("c.tif")), Failure);
    EXPECT_THROW(copyRasterFiles(path("A.tif"), path("c.tif")), Failure);
    EXPECT_EQ(readFile(path("c.RPB")), "of c.img");
    // c.RPB goes too, now that no other raster with this stem needs it.
    removeRasterFiles(path("c.img"));
    EXPECT_EQ(listing(), both);

    write("b.img", "IMG", plain);
    removeRasterFiles(path("b.tif"));  // b.img still needs the companions that are named by the stem
    std::set<std::string> left = filesOf("A");
    left.merge(std::set<std::string>{"b.img", "b.RPB", "b.IMD"});
    EXPECT_EQ(listing(), left);
    // The path is the folder itself. It isn't a raster, and nothing in it may be deleted.
    EXPECT_THROW(removeRasterFiles(path("")), Failure);
    EXPECT_EQ(listing(), left);

    // The header of a BIL file is a companion without which its pixels can't be understood, so the
    // move to another folder has to take it along.
    write("c.bil", "BIL", plain, false, false);
    std::ofstream(path("c.stx")) << "1 0 99 50 28";
    std::filesystem::create_directory(path("away"));
    moveRasterFiles(path("c.bil"), path("away/c.bil"));
    for (const char* end : {".hdr", ".prj", ".stx"}) EXPECT_TRUE(fileExists(path(std::string("away/c") + end))) << end;

    std::filesystem::create_directory(path("2024.05"));  // a folder with the raster's stem, which doesn't belong to it
    make("2024.05.tif");
    moveRasterFiles(path("2024.05.tif"), path("away/d.tif"));
    // The .tfw file is found by the stem and gets the new one, in spite of the folder that has the
    // same name as the old stem.
    EXPECT_TRUE(fileExists(path("away/d.tfw")));
}
