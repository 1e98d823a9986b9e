// A raster that is used by several names, threads and processes, some of which are killed.
#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/file_stamp.h"
#include "platform/core/test_process.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

#include <csignal>
#include <functional>
#include <numeric>
#include <random>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>

using namespace vexa;

namespace {

// One raster has 300 * 256 * 2 = 153,600 bytes of pixels and a row has 600, numbers on which the
// file size limits in the tests below depend.
constexpr int32_t width = 300, height = 256;

// Runs `work` in another process and returns its exit code; 142 if it hangs.
int inAnotherProcess(const std::function<int()>& work) {
    // The child gets a copy of the parent's memory, open sources and file descriptors included,
    // but only the thread that forks. A lock or a wait for another thread can therefore hang it,
    // which the alarm turns into death by SIGALRM: 128 + 14 = 142.
    const pid_t child = ::fork();
    if (!child) {
        ::alarm(30);
        // The child leaves through `_exit`, so it neither returns into the test runner nor runs
        // exit handlers or destructors that belong to the parent. Code 3 stands for a full disk, 4
        // for another Failure and 5 for any other exception; the lambdas of the tests use 0, 1, 6
        // and 7 for their own results.
        try {
            ::_exit(work());
        } catch (const Failure& failure) {
            if (failure.code() != STG_E_MEDIUMFULL) std::fprintf(stderr, "%s\n", failure.text().c_str());
            ::_exit(failure.code() == STG_E_MEDIUMFULL ? 3 : 4);
        } catch (...) {
            ::_exit(5);
        }
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// Call this only in a child process: the hard limit is lowered too, and an ordinary process can't
// raise it again. The limit counts from the start of a file, not from its present end, so a limit
// equal to the file's size still lets bytes be overwritten in place but stops growth. With SIGXFSZ
// ignored, a write beyond the limit returns an error instead of killing the process.
void allowFilesOf(rlim_t bytes) {
    const rlimit little{bytes, bytes};
    ::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &little);
}

// Fills one whole row of band 1 and marks all its pixels as valid. The edit may stay in memory
// until a flush, so tests that need it in the file call flush() or let go of the source.
void writeRow(RasterSource& source, int32_t row, uint16_t value) {
    const OwnedPlane plane(width, 1, PT_U16);
    std::fill_n(static_cast<uint16_t*>(plane.plane().pixels), width, value);
    plane.plane().mask.setAll();
    source.write(1, 0, row, plane.plane());
}

// Reads column 7 of a row. In a raster from `make` that is value + (row * 300 + 7) % 97: with
// value 1, row 0 gives 8, row 20 gives 91 and row 255 gives 72.
uint16_t valueIn(const RasterSource& source, int32_t row) {
    const OwnedPlane plane(1, 1, PT_U16);
    source.read(1, {7, static_cast<double>(row), 1, 1}, plane.plane());
    return *static_cast<uint16_t*>(plane.plane().pixels);
}

// Lets GDAL compute statistics, which are then inside of the file if its format allows that.
void storeStatisticsInside(const std::string& path) {
    // Declared before the dataset and so destroyed after it: it still exists while the dataset is
    // closed, which is when GDAL writes what it has changed.
    const GdalErrors errors(path);
    const DatasetHandle dataset(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
    double found[4];
    if (dataset)
        dataset->GetRasterBand(1)->ComputeStatistics(FALSE, &found[0], &found[1], &found[2], &found[3], nullptr,
                                                     nullptr);
}

}  // namespace

// GoogleTest builds a new object for each test. `make` can be called again for a name that exists
// and then replaces that raster.
class SharedFileTest : public TestFolder {
protected:
    // Compressed blocks with many rows: a change of one row writes all rows of its block again.
    std::shared_ptr<RasterSource> make(const std::string& name, const char* format = "TIFF",
                                       std::vector<std::string> options = {"COMPRESS=DEFLATE"}, uint16_t value = 1) {
        RasterWriter writer(path(name), formatNamed(format),
                            {.columns = width,
                             .rows = height,
                             .type = PT_U16,
                             .transform = std::array<double, 6>{500000, 20, 0, 4600000, 0, -20},
                             .reference = SpatialReference::fromCode(32633),
                             .hasHoles = false,
                             .options = std::move(options)},
                            true);
        const OwnedPlane plane(width, height, PT_U16);
        // Values run from `value` to value + 96. As 300 % 97 is 9, each row is shifted by 9
        // against the one before, so a row that lands in the wrong place is noticed. The first
        // pixel is exactly `value`.
        for (int32_t i = 0; i < width * height; ++i)
            static_cast<uint16_t*>(plane.plane().pixels)[i] = static_cast<uint16_t>(value + i % 97);
        plane.plane().mask.setAll();
        // The plane covers the whole raster, so one call writes all pixels, and finish() then
        // hands back an open source for the file.
        writer.write(0, 0, {&plane.plane(), 1});
        return writer.finish();
    }
};

TEST_F(SharedFileTest, KeepsTheEditsOfAllNames) {
    make("a.tif");
    std::filesystem::create_directory_symlink(path("."), path("link"));
    // The target is relative, so it is resolved from the folder of the link. Together with the
    // linked folder and "./", this gives four spellings of one file.
    std::filesystem::create_symlink("a.tif", path("b.tif"));
    const std::string names[] = {path("a.tif"), path("./link/a.tif"), path("b.tif"), path("./a.tif")};
    std::vector<std::shared_ptr<RasterSource>> sources;
    for (const std::string& name : names) sources.push_back(RasterSource::open(name));
    // The rows 10 to 13 are neighbours and can share a compressed block. If each name had its own
    // copy of that block, the last one written would undo the edits of the others.
    for (int32_t i = 0; i < 4; ++i) writeRow(*sources[static_cast<size_t>(i)], 10 + i, static_cast<uint16_t>(1000 + i));
    // There is no flush here: letting go of the last owner must itself bring the edits into the
    // file before it is opened again.
    sources.clear();
    for (int32_t i = 0; i < 4; ++i) EXPECT_EQ(valueIn(*RasterSource::open(names[i]), 10 + i), 1000 + i);
}

TEST_F(SharedFileTest, KeepsTheEditsOfAllProcesses) {
    for (const std::string file : {"a.tif", "c.crf"}) {
        SCOPED_TRACE(file);
        const auto source = file == "a.tif" ? make(file) : make(file, "CRF", {});
        // This read comes before the edits, so the source may hold old pixels in memory. The last
        // loop shows that it doesn't go on using them after other processes have written.
        ASSERT_EQ(valueIn(*source, 0), 8);
        std::vector<std::thread> processes;
        // Each thread only waits for the exit code of its process, so that the four processes run
        // at the same time.
        for (int32_t p = 0; p < 4; ++p)
            processes.emplace_back([&, p] {
                EXPECT_EQ(
                    runInAnotherProcess("SharedFileTest.DISABLED_AnotherProcess",
                                        "VEXA_EDIT=" + std::to_string(p) + " VEXA_EDIT_FILE='" + path(file) + "'"),
                    0);
            });
        for (std::thread& process : processes) process.join();
        for (int32_t row = 0; row < 80; ++row) EXPECT_EQ(valueIn(*source, row), 2000 + row) << "an open source sees it";
    }
}
// Runs in another process: changes every fourth row, with a flush after each.
TEST_F(SharedFileTest, DISABLED_AnotherProcess) {
    // The number of the process and the file come through the environment. Without them the test
    // does nothing, so it does no harm when disabled tests are run by hand.
    const char *turn = std::getenv("VEXA_EDIT"), *file = std::getenv("VEXA_EDIT_FILE");
    if (!turn || !file) return;
    const auto source = RasterSource::open(file);
    // Process 1 writes the rows 1, 5, 9 and so on up to 77. Neighbouring rows thus come from
    // different processes, and a block that is written again must contain what the others have
    // stored in it since it was read.
    for (int32_t row = std::atoi(turn); row < 80; row += 4) {
        writeRow(*source, row, static_cast<uint16_t>(2000 + row));
        source->flush();
    }
}

// The file is replaced in several ways. Sources that were open raise errors, and opening the name gives the new raster.
TEST_F(SharedFileTest, ShowsNothingOfARasterWithOtherCells) {
    // Another size, and a value above the 97 that `make` reaches, so a single pixel tells which
    // raster was read.
    const auto other = [&](const std::string& name) {
        RasterWriter writer(path(name), formatNamed("TIFF"), {.columns = 90, .rows = 70, .type = PT_U16}, true);
        const OwnedPlane plane(90, 70, PT_U16);
        std::fill_n(static_cast<uint16_t*>(plane.plane().pixels), 90 * 70, uint16_t{5000});
        plane.plane().mask.setAll();
        writer.write(0, 0, {&plane.plane(), 1});
        writer.finish();
    };
    other("other.tif");
    // The first way replaces the raster through RasterWriter. The second truncates and fills the
    // same file, which keeps its identity on disk. The third removes the name and creates a file
    // anew, for which the file system may use the old file number again.
    const std::function<void()> ways[] = {
        [&] { other("a.tif"); }, [&] { std::ofstream(path("a.tif")) << std::ifstream(path("other.tif")).rdbuf(); },
        [&] { std::filesystem::remove(path("a.tif")), std::filesystem::copy(path("other.tif"), path("a.tif")); }};
    for (const bool isWriting : {false, true})
        for (size_t way = 0; way < std::size(ways); ++way) {
            if (isWriting && way == 1) continue;  // this way overwrites the file that is being written
            SCOPED_TRACE(way);
            const auto old = make("a.tif");
            ASSERT_LT(valueIn(*old, 20), 100);
            // This edit isn't flushed, so it is still pending when the file is replaced.
            if (isWriting) writeRow(*old, 20, 9);
            ways[way]();
            const auto now = RasterSource::open(path("a.tif"));
            EXPECT_EQ(now->info()->columns, 90);
            // Reads of the old and the new source alternate, so that neither an error that is
            // raised only once nor pixels kept for the same name can go unnoticed.
            for (int i = 0; i < 50; ++i) {
                EXPECT_THROW(valueIn(*old, 20), Failure);
                EXPECT_EQ(valueIn(*now, 20), 5000);
            }
            if (isWriting) {
                // The pending edit belongs to a raster that is gone. It must be reported as lost
                // and must not be written into the new file, which the value 5000 below confirms.
                EXPECT_THROW(old->flush(), Failure);
            }
            EXPECT_THROW(writeRow(*old, 20, 9), Failure);
            EXPECT_EQ(valueIn(*now, 20), 5000);
            // An open source is shared by those who open its name. The failed calls on the old one
            // must not have pushed the new one out of that place.
            EXPECT_EQ(RasterSource::open(path("a.tif")), now);
        }
}

// Statistics and pyramids of the old pixels disappear for this process, for new ones and for GDAL.
TEST_F(SharedFileTest, NewPixelsTakeAwayWhatWasFoundInTheOld) {
    for (const auto& [file, format] :
         {std::pair("a.tif", "TIFF"), {"b.img", "IMG"}, {"c.crf", "CRF"}, {"d.dat", "ENVI"}, {"e.bil", "BIL"}})
        for (const bool noData : {false, true}) {
            SCOPED_TRACE(std::string(file) + (noData ? ", NoData" : ", pixels"));
            make(file, format, {});
            // Done before the source is opened, so there are two sets of statistics to remove:
            // those of GDAL and those that the source stores itself.
            storeStatisticsInside(path(file));
            const auto source = RasterSource::open(path(file));
            source->setStatistics(1, {1, 97, 40, 5});
            source->setHistogram(1, {-0.5, 2.5, {3, 4, 5}});
            // This entry doesn't depend on pixels and must survive, so the companion file can't
            // simply be deleted along with the statistics.
            source->setMetadata("kept", "yes");
            source->buildPyramids(Resampling::bilinear, 2);
            ASSERT_TRUE(source->info()->bands[0].statistics && source->info()->bands[0].hasHistogram);
            ASSERT_EQ(source->info()->bands[0].pyramids.size(), 2u);
            // A new NoData value changes no stored pixel, but the value 5 occurs in the raster and
            // no longer counts, so statistics, histogram and pyramids are outdated as well.
            noData ? source->setNoData(1, 5) : writeRow(*source, 0, 9);
            // The first pass looks before the flush: the source must stop offering old results as
            // soon as the edit is made, not only when it reaches the file.
            for (const bool flushed : {false, true}) {
                if (flushed) source->flush();
                const BandInfo& band = source->info()->bands[0];
                EXPECT_FALSE(band.statistics || band.hasHistogram || !band.pyramids.empty());
            }
            EXPECT_EQ(source->metadata()["kept"], "yes");
            const GdalErrors errors(file);
            // GDAL opens the file on its own and sees only what is on disk, inside of the file or
            // next to it.
            const DatasetHandle gdal(GDALDataset::Open(path(file).c_str()));
            EXPECT_EQ(gdal->GetRasterBand(1)->GetOverviewCount(), 0);
            EXPECT_EQ(gdal->GetRasterBand(1)->GetMetadataItem("STATISTICS_MEAN"), nullptr);
            EXPECT_EQ(gdal->GetRasterBand(1)->GetNoDataValue() == 5, noData);
        }
}

// Only rasters with a header have statistics in a .stx file.
TEST_F(SharedFileTest, NewPixelsLeaveFilesOfOtherPrograms) {
    const auto source = make("a.tif");
    std::ofstream(path("a.stx")) << "not ours";
    writeRow(*source, 0, 9);
    source->flush();
    EXPECT_TRUE(fileExists(path("a.stx")));
}

TEST_F(SharedFileTest, StoresStatisticsOfManyThreadsAndProcesses) {
    make("a.tif");
    std::atomic<int> failures = 0;
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; ++t)
        threads.emplace_back([&, t] {
            try {
                // All threads change the same store of metadata. One that wrote back its own
                // earlier state would drop the keys of the others, and one of KEY0 to KEY7 would
                // be absent below.
                RasterSource::open(path("a.tif"))->setMetadata("KEY" + std::to_string(t), "1");
            } catch (const Failure&) {
                // An exception that leaves a thread's function ends the whole program, so failures
                // are counted and checked after the join.
                ++failures;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(failures, 0);
    const auto metadata = RasterSource::open(path("a.tif"))->metadata();
    for (int t = 0; t < 8; ++t) EXPECT_TRUE(metadata.contains("KEY" + std::to_string(t)));
}

// A forked process has no threads of GDAL, and shares the file positions of its parent.
TEST_F(SharedFileTest, AForkedChildReadsPackedFiles) {
    // Tiles of 16 * 16 give 19 * 16 = 304 compressed blocks, so reading the whole raster has many
    // blocks to unpack.
    const auto source = make("a.tif", "TIFF", {"COMPRESS=DEFLATE", "TILED=YES", "BLOCKXSIZE=16", "BLOCKYSIZE=16"});
    const auto sum = [&] {
        const OwnedPlane all(width, height, PT_U16);
        source->read(1, {0, 0, width, height}, all.plane());
        const auto* pixels = static_cast<uint16_t*>(all.plane().pixels);
        return std::accumulate(pixels, pixels + width * height, 0L);
    };
    // The parent reads first, so whatever a read sets up exists before the fork. A child that then
    // waited for a thread it doesn't have would end with 142.
    const long expected = sum();
    EXPECT_EQ(inAnotherProcess([&] { return sum() == expected ? 0 : 1; }), 0);
    // The child has moved file positions that both share. The parent must still find its blocks.
    EXPECT_EQ(sum(), expected);
}

TEST_F(SharedFileTest, ChangesTheFileBehindALink) {
    RasterWriter(path("real.tif"), formatNamed("TIFF"), {.columns = 4, .rows = 3, .noData = 7}).finish();
    std::filesystem::create_symlink("real.tif", path("a.tif"));
    // A change made by renaming a new file over the given name would replace the link and leave
    // real.tif as it was; the two checks below exclude both.
    RasterSource::open(path("a.tif"))->setNoData(1, std::nullopt);  // the NoData value is in the file itself
    EXPECT_TRUE(std::filesystem::is_symlink(path("a.tif")));
    EXPECT_EQ(RasterSource::open(path("real.tif"))->info()->bands[0].noData, std::nullopt);
}

TEST_F(SharedFileTest, PixelsWrittenThroughALinkLeaveNothingThatTellsOfOldOnes) {
    std::filesystem::create_directory(path("store"));
    struct Case {
        const char *file, *link, *format;
        bool hasOwnLevels;
    };
    // Link and file differ in their folder, and in the last case also in their name, so companions
    // such as a.tif.aux.xml must be looked for beside the real file and not beside the link.
    for (const Case& one : {Case{"store/a.tif", "a.tif", "TIFF", false},
                            {"store/a.img", "a.img", "IMG", true},
                            {"store/b.img", "store/link.img", "IMG", true}}) {
        SCOPED_TRACE(one.link);
        {
            const auto raster = make(one.file, one.format, {});
            raster->setStatistics(1, {.minimum = 1, .maximum = 97, .mean = 49, .standardDeviation = 28});
            if (!one.hasOwnLevels) raster->buildPyramids(Resampling::nearest, 1);
        }
        // Here GDAL builds the level with the file opened for update, after the block above has
        // let go of its source. Factor 2 gives a level of 150 * 128 pixels.
        if (one.hasOwnLevels) {
            const DatasetHandle file(GDALDataset::Open(path(one.file).c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
            int factor = 2;
            EXPECT_EQ(file->BuildOverviews("NEAREST", 1, &factor, 0, nullptr, nullptr, nullptr), CE_None);
        }
        std::filesystem::create_symlink(path(one.file), path(one.link));
        {
            const auto raster = RasterSource::open(path(one.link));
            writeRow(*raster, 7, 1000);
            raster->flush();
        }
        // Opened by its real name, the raster must show the new pixel and nothing derived from the
        // old ones.
        const auto raster = RasterSource::open(path(one.file));
        EXPECT_EQ(valueIn(*raster, 7), 1000);
        EXPECT_TRUE(raster->info()->bands[0].pyramids.empty());
        EXPECT_FALSE(raster->info()->bands[0].statistics);
    }
}

// The reference or NoData value is changed on a full disk. The raster and its pixels stay complete.
TEST_F(SharedFileTest, AFullDiskLeavesTheRasterAsItWas) {
    for (const auto& [file, format] : {std::pair("a.tif", "TIFF"), {"a.img", "IMG"}, {"a.dat", "ENVI"}}) {
        SCOPED_TRACE(file);
        const auto source = make(file, format, {});
        // Row 255 is the last one, so its value of 72 also shows that the file wasn't cut short.
        const auto unchanged = [&] {
            const auto now = RasterSource::open(path(file));
            return now->info()->reference.code() == 32633 && valueIn(*now, 255) == 1 + (255 * width + 7) % 97;
        };
        for (const rlim_t room : {0, 100, 1'000'000})
            for (const bool noData : {false, true}) {
                // The child works on the source inherited from the parent, and both its change and
                // its limit end with it. `source` stays open while `make` replaces the file
                // between the runs; the new raster has the same cells, so it remains usable.
                const int result = inAnotherProcess([&] {
                    allowFilesOf(room);
                    noData ? source->setNoData(1, 7) : source->setReference(SpatialReference::fromCode(32634));
                    return 0;
                });
                // With 0 or 100 bytes the change must fail as a full disk, which is code 3. A
                // million bytes are more than the whole raster needs, so there it must succeed.
                EXPECT_EQ(result, room < 5000 ? 3 : 0) << room;
                if (result) {
                    EXPECT_TRUE(unchanged());
                }
                make(file, format, {});
            }
        source->setStatistics(1, {1, 2, 3, 4});
        // The limit of 0 lets no byte be written to any file. The old statistics have to survive
        // the failed attempt to replace them.
        EXPECT_EQ(inAnotherProcess([&] { return allowFilesOf(0), source->setStatistics(1, {5, 6, 7, 8}), 0; }), 3);
        EXPECT_EQ(RasterSource::open(path(file))->info()->bands[0].statistics, (StoredStatistics{1, 2, 3, 4}));
    }

    // Before a pixel changes, old statistics are removed from the file. On a full disk this must not damage other
    // pixels.
    make("packed.tif");
    storeStatisticsInside(path("packed.tif"));
    EXPECT_EQ(inAnotherProcess([&] {
                  const auto packed = RasterSource::open(path("packed.tif"));
                  // The limit is the present size, so the file can be changed in place but can't
                  // grow.
                  allowFilesOf(std::filesystem::file_size(path("packed.tif")));
                  writeRow(*packed, 3, 9);
                  packed->flush();
                  return 0;
              }),
              3);
    // Row 255 is far from the edited row 3. It must still be readable although the write failed
    // midway.
    EXPECT_EQ(valueIn(*RasterSource::open(path("packed.tif")), 255), 1 + (255 * width + 7) % 97);
}

// A compressed block that has grown is appended to the file, for which there is no room. The old pixels are still
// there.
TEST_F(SharedFileTest, AFullDiskLosesNoPackedPixels) {
    const std::tuple<const char*, const char*, std::vector<std::string>> kinds[] = {
        {"a.tif", "TIFF", {"COMPRESS=DEFLATE", "BLOCKYSIZE=16"}}, {"a.img", "IMAGINE Image", {"COMPRESSED=YES"}}};
    for (const auto& [name, format, options] : kinds)
        for (const size_t room : {0, 3000, 9000, 30000}) {
            SCOPED_TRACE(name + std::to_string(room));
            make(name, format, options);
            EXPECT_EQ(inAnotherProcess([&] {
                          const auto source = RasterSource::open(path(name));
                          allowFilesOf(std::filesystem::file_size(path(name)) + room);
                          const OwnedPlane noise(width, 8, PT_U16);
                          // Noise hardly compresses, unlike the regular pattern of `make`. The 16
                          // pieces of 8 rows need about 16 * 4,800 = 76,800 bytes, more than even
                          // the largest room of 30,000, so each run must end with code 3. The
                          // fixed seed makes runs repeatable.
                          std::generate_n(static_cast<uint16_t*>(noise.plane().pixels), width * 8, std::minstd_rand(1));
                          noise.plane().mask.setAll();
                          for (int32_t row = 0; row < height; row += 16) source->write(1, 0, row, noise.plane());
                          source->flush();
                          return 0;
                      }),
                      3);
            const auto source = RasterSource::open(path(name));
            source->checkIsWhole();
            // The rows 8, 24, 40 and so on weren't edited but share blocks with rows that were.
            // They must have their old values whether or not the new block found room.
            for (int32_t row = 8; row < height; row += 16) EXPECT_EQ(valueIn(*source, row), 1 + (row * width + 7) % 97);
        }
}

// Python's multiprocessing forks while a host draws. Both processes had the same position in the file.
TEST_F(SharedFileTest, AForkedProcessReadsWhileItsParentDraws) {
    for (const auto& [name, format] : {std::pair("a.pix", "PCIDSK"), {"a.dat", "ENVI"}, {"a.tif", "TIFF"}}) {
        SCOPED_TRACE(name);
        make(name, format, {});
        const auto source = RasterSource::open(path(name));
        // New values start at 500 and old ones end at 97, so a stale row or a read from the wrong
        // position is counted.
        const auto countWrong = [&](int32_t rows) {
            int wrong = 0;
            for (int32_t row = 0; row < rows; ++row) wrong += valueIn(*source, row) != 500 + row;
            return wrong;
        };
        for (int32_t row = 0; row < height; ++row) {
            writeRow(*source, row, static_cast<uint16_t>(500 + row));
            // Forks after the rows 20, 70, 120, 170 and 220, while edits may still be unwritten.
            // The child must see these too, from the memory that it has inherited.
            if (row % 50 != 20) continue;
            EXPECT_EQ(inAnotherProcess([&] { return countWrong(row + 1) ? 6 : 0; }), 0);
        }
        source->flush();
        // Checks that reads in the children didn't make the parent write its later rows to the
        // wrong place.
        EXPECT_EQ(countWrong(height), 0);
    }
}

// A process is killed at any time while it replaces a raster. Afterwards the companions describe the pixels that are
// there.
TEST_F(SharedFileTest, AKilledReplacementKeepsNothingOfTheOldRaster) {
    // The stored minimum equals the first pixel, which ties the statistics to one raster: a
    // mismatch later means that companions of one raster stand beside the pixels of another.
    const auto complete = [&](uint16_t value) {
        const auto source = make("a.tif", "TIFF", {}, value);
        source->setStatistics(1, {static_cast<double>(value), 2, 3, 4});
        source->buildPyramids(Resampling::nearest, 1);
    };
    complete(1);
    // The number changes when another file takes the name, which tells the parent that the child
    // has replaced the raster at least once.
    const auto number = [&] { return stampOf(path("a.tif")).number; };
    int replaced = 0;
    // The delay before the kill grows from 0 to 19 * 1,111 = 21,109 microseconds, so the runs stop
    // the child at different steps. Odd turns first wait for a replacement, for at most about 30
    // seconds.
    for (int turn = 0; turn < 20; ++turn) {
        const uint64_t before = number();
        const pid_t child = ::fork();
        if (!child)
            for (uint16_t value = 1;; ++value) make("a.tif", "TIFF", {}, value);
        // In every second run, the process may be killed before it has replaced anything.
        for (int i = 0; turn % 2 && number() == before && i < 300'000; ++i) ::usleep(100);
        ::usleep(1111 * static_cast<unsigned>(turn));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        const auto source = RasterSource::open(path("a.tif"));
        const BandInfo& band = source->info()->bands[0];
        // Reads column 0, where the pixel is exactly `value`; `valueIn` would read column 7.
        const uint16_t first = [&] {
            const OwnedPlane plane(1, 1, PT_U16);
            source->read(1, {0, 0, 1, 1}, plane.plane());
            return *static_cast<uint16_t*>(plane.plane().pixels);
        }();
        // Two outcomes are right: the old raster with its statistics, or a new one without, since
        // the child stores none.
        if (band.statistics) {
            ASSERT_EQ(band.statistics->minimum, first);
        }
        replaced += !band.statistics;
        complete(static_cast<uint16_t>(100 + turn));
        // The next complete save must also clear away unfinished files that the killed process may
        // have left.
        EXPECT_EQ(listing(), (std::set<std::string>{"a.tif", "a.tif.aux.xml", "a.tif.ovr"}));
    }
    // Without one replacement in the 20 turns, the test would have shown nothing.
    EXPECT_GT(replaced, 0);
}

// The first flush writes the pixels of all threads. If it fails, each of them gets the error.
TEST_F(SharedFileTest, ALossIsToldToAllWhoWrote) {
    make("a.tif", "TIFF", {});
    EXPECT_EQ(inAnotherProcess([&] {
                  const auto source = RasterSource::open(path("a.tif"));
                  // Row 9 starts at least 9 * 600 = 5,400 bytes into the file, beyond the limit,
                  // so the edit can't be stored.
                  allowFilesOf(1000);
                  // A writer notes the count of losses before it writes and passes it to flush()
                  // later, which can then tell whether anything was lost in between.
                  const uint64_t before = source->losses();
                  writeRow(*source, 9, 2);
                  try {
                      source->flush();  // another thread's flush
                      return 6;
                  } catch (const Failure&) {}
                  try {
                      // With the present count, the earlier loss is not this caller's concern, and
                      // flush() must succeed. Code 7 would mean that it was blamed for edits of
                      // others.
                      source->flush(source->losses());  // a thread that begins to write later
                  } catch (const Failure&) {
                      return 7;
                  }
                  // The count from before the write is older than the loss, so this must raise the
                  // error although another flush has already reported it. The helper turns it into
                  // code 3; reaching `return 0` would mean a silent loss.
                  source->flush(before);
                  return 0;
              }),
              3);
}

// A file with two variables is replaced while both are open. Their statistics disappear as well.
TEST_F(SharedFileTest, VariablesAreThoseOfTheFileThatIsThere) {
    // Writes the variables "a" and "b" of 4 * 10 cells, each filled with one number: a start of 1
    // gives 1 and 2, a start of 11 gives 11 and 12. The file is complete once its handle is closed
    // at the end of the lambda.
    const auto write = [&](const char* name, double value) {
        constexpr size_t counts[2] = {4, 10};
        constexpr GUInt64 first[2] = {};
        const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional(
            path(name).c_str(), nullptr, nullptr));
        const auto root = file->GetRootGroup();
        const auto real = GDALExtendedDataType::Create(GDT_Float64);
        const std::vector dimensions{root->CreateDimension("y", "", "", 4), root->CreateDimension("x", "", "", 10)};
        for (const char* variable : {"a", "b"}) {
            const std::vector<double> values(40, value++);
            ASSERT_TRUE(root->CreateMDArray(variable, dimensions, real)
                            ->Write(first, counts, nullptr, nullptr, real, values.data()));
        }
    };
    setUpGdal();
    write("sea.nc", 1);
    std::vector<std::shared_ptr<RasterSource>> sources;
    for (const char* variable : {"a", "b"}) {
        // This form of name selects one variable, so two sources with different names depend on
        // the same file.
        sources.push_back(RasterSource::open("NETCDF:\"" + path("sea.nc") + "\":" + variable));
        EXPECT_EQ(valueIn(*sources.back(), 1), sources.size());
        sources.back()->setStatistics(1, {.minimum = 1, .maximum = 2, .mean = 1});
        EXPECT_TRUE(sources.back()->info()->bands[0].statistics);
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    write("new.nc", 11);
    // The new file has the same variables and cells, so the open sources are expected to go on
    // with its pixels instead of raising errors.
    std::filesystem::rename(path("new.nc"), path("sea.nc"));
    std::this_thread::sleep_for(std::chrono::milliseconds(150));
    for (size_t i = 0; i < 2; ++i) {
        EXPECT_EQ(valueIn(*sources[i], 1), 11 + i);
        EXPECT_FALSE(sources[i]->info()->bands[0].statistics);
    }
    sources[0]->setStatistics(1, {.minimum = 11, .maximum = 11, .mean = 11});
    // Makes the second source look again after the first has stored statistics for the same file,
    // so that they would show up here if they weren't kept apart by variable.
    sources[1]->refresh();
    EXPECT_FALSE(sources[1]->info()->bands[0].statistics) << "those of one tell nothing of the other";
}

// `mv`, `cp -p`, `rsync -a` and `unzip` keep the time of a file, so a new raster may be older than the statistics of
// the one that it replaces.
TEST_F(SharedFileTest, StatisticsGoWithARasterThatIsOlderThanThey) {
    make("a.tif", "TIFF", {});
    make("older.tif", "TIFF", {});
    const auto hour = std::chrono::hours(1);
    const auto now = std::filesystem::file_time_type::clock::now();
    // Both files are now older than the statistics stored below. After the rename, a.tif is one
    // hour old and its companion still newer, so a comparison of which of the two is newer would
    // wrongly accept the old statistics.
    std::filesystem::last_write_time(path("a.tif"), now - 2 * hour);
    std::filesystem::last_write_time(path("older.tif"), now - hour);
    const auto hasStatistics = [&](const char* name) {
        return RasterSource::open(path(name))->info()->bands[0].statistics.has_value();
    };
    RasterSource::open(path("a.tif"))->setStatistics(1, {.minimum = 1, .maximum = 2, .mean = 1});
    // Raster and companion are copied together: copy.tif gets new times and kept.tif those of the
    // original. Both are new files on disk with the same pixels, so their statistics must remain
    // valid.
    for (const char* end : {"", ".aux.xml"}) {
        std::filesystem::copy_file(path("a.tif") + end, path("copy.tif") + end);
        std::filesystem::copy_file(path("a.tif") + end, path("kept.tif") + end);
        std::filesystem::last_write_time(path("kept.tif") + end, std::filesystem::last_write_time(path("a.tif") + end));
    }
    EXPECT_TRUE(hasStatistics("a.tif"));
    EXPECT_TRUE(hasStatistics("copy.tif"));
    EXPECT_TRUE(hasStatistics("kept.tif"));
    // Only the raster is replaced; the companion of the former a.tif stays beside it.
    std::filesystem::rename(path("older.tif"), path("a.tif"));
    EXPECT_FALSE(hasStatistics("a.tif"));
    {  // another program computes statistics of the new file
        // The inner scope closes the dataset, which makes GDAL write the statistics, before the
        // file is opened again. The earlier rejection must not extend to these newer ones.
        const GDALDatasetUniquePtr file(GDALDataset::Open(path("a.tif").c_str()));
        ASSERT_EQ(file->GetRasterBand(1)->SetStatistics(3, 5, 4, 1), CE_None);
    }
    EXPECT_TRUE(hasStatistics("a.tif"));
}
