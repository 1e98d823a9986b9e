// Writes are kept and reads are correct while other threads and processes work on the same rasters.
#include <vexa/function_raster.h>
#include <vexa/raster_edit.h>

#include "dataset/test_ramps.h"
#include "platform/com/variant.h"
#include "platform/raster_core/nodata.h"

#include <atomic>
#include <climits>
#include <csignal>
#include <set>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace vexa {
namespace {

using Clock = std::chrono::steady_clock;

// Rasters are read, written, committed, renamed and reconfigured by several threads, or by a
// forked process, and the pixels and results are compared with what was put in. The fixture
// supplies one-pixel reads and writes, and `otherHost` and `end`, which have to be used as a pair.
// Threads share atomics such as `stop` with the test. They end only after `stop` is set, and the
// end of their scope joins them, so totals that are checked after that scope are final.
class BesideOthers : public RampFolder {
protected:
    static Ref<IRasterBand> bandOf(const Ref<IRasterDataset>& dataset) {
        Ref<IRasterBand> band;
        check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
        return band;
    }
    static Ref<IPixelBlock> filled(int32_t width, int32_t height, double value) {
        const Ref<IPixelBlock> block = newPixelBlock({1, width, height, PT_F64});
        fillPlane(planeOf(block.get(), 0), value);
        return block;
    }
    // The result is returned rather than checked, so that a test can judge it. S_OK doesn't yet
    // mean that the pixel is in the file: the write may be deferred until `Refresh`.
    static HRESULT write(const Ref<IRaster>& raster, int32_t x, int32_t y, double value) {
        return raster.query<IRasterEdit>()->Write(newPnt(x, y).get(), filled(1, 1, value).get());
    }
    // The block holds a single pixel, so the view is asked for (0, 0) whatever the position in the
    // raster.
    static double valueIn(const Ref<IRaster>& raster, int32_t x, int32_t y) {
        double value = 0;
        visitPlane(planeOf(read(raster, x, y, 1, 1).get(), 0),
                   [&](auto view) { value = static_cast<double>(view.at(0, 0)); });
        return value;
    }
    // Starts a process that runs until it is killed. Returns when the process has reported that it works.
    pid_t otherHost(const std::function<void()>& work) {
        // Parent and child share no memory after the fork. The file "done" is the only message
        // from the child to the parent.
        const pid_t child = ::fork();
        // The parent looks for the file each millisecond. It also stops waiting when `waitpid`
        // says that the child has ended, so a child that failed early can't hang the test.
        if (child) {
            while (!std::filesystem::exists(path("done")) && ::waitpid(child, nullptr, WNOHANG) == 0) ::usleep(1000);
            // Removing a file that doesn't exist gives false, so a child that ended without
            // reporting fails the test here. The removal also frees the name for the next host.
            EXPECT_TRUE(std::filesystem::remove(path("done")));
            return child;
        }
        ::alarm(60);
        // No exception may leave the child, or it would go on as a second copy of the test
        // program. `_exit` ends it without running the destructors and exit handlers inherited
        // from the parent. The alarm ends it after 60 seconds if nobody kills it.
        try {
            work();
            std::ofstream(path("done")) << "";
            for (;;) ::pause();
        } catch (...) {
            ::_exit(1);
        }
    }
    // SIGKILL can't be handled, so the host gets no chance to write anything more. `waitpid` then
    // returns once it is really gone.
    static void end(pid_t host) {
        ::kill(host, SIGKILL);
        ::waitpid(host, nullptr, 0);
    }
};

TEST_F(BesideOthers, WhatAHostHasRefreshedIsThereForAllAndStays) {
    for (const auto& [file, format] : {std::pair("a.tif", "TIFF"), {"a.img", "IMAGINE Image"}}) {
        SCOPED_TRACE(file);
        make(file, 1, PT_F64, format);
        const pid_t host = otherHost([&, file = file] {
            const Ref<IRaster> raster = full(open(file));
            check(write(raster, 20, 10, 7));
            // Without this the write could still be waiting in the host's memory when the host
            // reports that it is done.
            check(raster.query<IRasterEdit>()->Refresh());
        });
        // The clock starts when the host has finished its work but is still alive, so its start
        // isn't counted.
        const auto start = Clock::now();
        const Ref<IRaster> raster = full(open(file));
        EXPECT_EQ(valueIn(raster, 20, 10), 7);
        EXPECT_EQ(write(raster, 21, 10, 8), S_OK);
        EXPECT_EQ(raster.query<IRasterEdit>()->Refresh(), S_OK);
        EXPECT_LT(Clock::now() - start, std::chrono::seconds(4)) << "nobody has to wait for a host to end";
        end(host);
        // Both pixels are read through newly opened datasets after the kill. They are neighbours,
        // so a writer that stored an old copy of the surroundings would have lost one of them.
        EXPECT_EQ(valueIn(full(open(file)), 20, 10), 7);
        EXPECT_EQ(valueIn(full(open(file)), 21, 10), 8);
    }
    // Errors of deferred writes are reported, too.
    make("b.tif");
    // A failed expectation in the child wouldn't reach the parent. The child exits without the
    // file "done" instead, which `otherHost` notices.
    end(otherHost([&] {
        const Ref<IRaster> raster = full(open("b.tif"));
        check(raster.query<IRasterEdit>()->Write(newPnt(0, 0).get(), filled(columns, rows, 7).get()));
        // Files can't grow beyond 100 bytes from here on. The signal is ignored because by default
        // it would kill the process, while now the write fails with an error. The limit comes
        // after `Write` has succeeded, so that only `Refresh` meets it. The file "done" is empty
        // and can still be made.
        const rlimit little{100, 100};
        ::signal(SIGXFSZ, SIG_IGN);
        ::setrlimit(RLIMIT_FSIZE, &little);
        if (!failed(raster.query<IRasterEdit>()->Refresh())) ::_exit(1);
    }));
}

// Writers of pixels and of metadata neither block each other nor fail.
TEST_F(BesideOthers, PixelsAreWrittenWhileOthersChangeWhatIsSaidOfThem) {
    for (const auto& [file, format] : {std::pair("a.tif", "TIFF"), {"a.img", "IMAGINE Image"}}) {
        SCOPED_TRACE(file);
        const Ref<IRasterDataset> dataset = make(file, 1, PT_F64, format);
        check(bandOf(dataset).query<IRasterTransaction2>()->put_MaxOperations(5));
        std::atomic<bool> stop = false;
        // Starts at the largest value, so that the first thread to end replaces it.
        std::atomic<int> fewest = INT_MAX;  // turns of the writer that had the fewest
        std::mutex mutex;
        std::set<std::string> failures;
        // Repeats the work with a rising turn until `stop` is set. A failure doesn't end the loop,
        // and the set keeps equal messages once. `work` is captured by value because the parameter
        // is gone when this returns, while the thread still runs.
        const auto keepDoing = [&](const std::function<HRESULT(int)>& work) {
            return std::jthread([&, work] {
                int turn = 0;
                for (; !stop; ++turn) {
                    try {
                        check(work(turn));
                    } catch (const Failure& failure) {
                        const std::lock_guard lock(mutex);
                        failures.insert(failure.text());
                    }
                }
                // Taking the minimum is a read followed by a store. Without the lock two ending
                // threads could overwrite each other's result, although `fewest` is atomic.
                const std::lock_guard lock(mutex);
                fewest = std::min<int>(fewest, turn);
            });
        };
        {
            const std::jthread threads[] = {
                keepDoing([raster = full(dataset)](int turn) {
                    // Pixels are written in row 1 here and in row 2 by the transactions below, so
                    // neither these nor the pixel at (30, 20) that is read get in each other's
                    // way.
                    const HRESULT written = write(raster, turn % columns, 1, turn % 200);
                    // Every tenth turn is refreshed: turn 7 returns the result of its write, turn
                    // 20 that of `Refresh`.
                    return failed(written) || turn % 10 ? written : raster.query<IRasterEdit>()->Refresh();
                }),
                keepDoing([raster = full(dataset)](int) {
                    const double value = valueIn(raster, 30, 20);
                    if (value != valueAt(30, 20)) fail(E_FAIL, "A pixel was " + std::to_string(value));
                    return S_OK;
                }),
                keepDoing([band = bandOf(dataset)](int) { return band->ComputeStatsAndHist(); }),
                keepDoing([schema = dataset.query<IGeoDatasetSchemaEdit>()](int) {
                    return schema->AlterSpatialReference(newReference(SpatialReference::fromCode(32633)).get());
                }),
                keepDoing([band = bandOf(dataset)](int turn) {
                    const auto edits = band.query<IRasterTransaction2>();
                    check(edits->BeginOperation());
                    check(band.query<IRawPixels>()->Write(newPnt(turn % columns, 2).get(), filled(1, 1, 9).get()));
                    check(edits->EndOperation());
                    return edits->Commit();
                })};
            std::this_thread::sleep_for(std::chrono::seconds(2));
            stop = true;
        }
        // Comparing with an empty set, rather than asking for its size, prints the messages when
        // the test fails.
        EXPECT_EQ(failures, std::set<std::string>());
        // A thread that was blocked throughout would have no completed turn.
        EXPECT_GT(fewest, 0);
    }
}

TEST_F(BesideOthers, ReadersSeeEditsBeforeAndAfterTheirCommit) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    const auto edits = bandOf(dataset).query<IRasterTransaction2>();
    check(edits->put_MaxOperations(2));
    std::atomic<int> shown = 0, old = 0;
    std::atomic<bool> stop = false;
    {
        std::vector<std::jthread> readers;
        for (int i = 0; i < 3; ++i)
            readers.emplace_back([&, raster = full(dataset)] {
                while (!stop) {
                    // `shown` must be loaded before the pixel is read. Values only rise, so the
                    // pixel may be newer than `least` but not older: with 7 shown, 7 or 8 is right
                    // and 6 is counted as old. At 0 there is no edit yet and the pixel has its
                    // first value.
                    const int least = shown;
                    if (least > 0) old += valueIn(raster, 11, 9) < least;
                }
            });
        for (int value = 1; value <= 60; ++value) {
            check(edits->BeginOperation());
            check(bandOf(dataset).query<IRawPixels>()->Write(newPnt(11, 9).get(), filled(1, 1, value).get()));
            check(edits->EndOperation());
            // Set between the end of the operation and its commit, so readers must already see an
            // edit that isn't committed.
            shown = value;
            EXPECT_EQ(edits->Commit(), S_OK);
        }
        stop = true;
    }
    EXPECT_EQ(old, 0);
}

TEST_F(BesideOthers, ADatasetIsRenamedWhileItsEditsAreCommitted) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    const auto edits = bandOf(dataset).query<IRasterTransaction2>();
    check(edits->put_MaxOperations(2));
    std::atomic<bool> stop = false;
    // Turn 0 renames to "b.tif", turn 1 back to "a.tif", and so on, each time through the same
    // dataset object.
    std::jthread renaming([&] {
        for (int turn = 0; !stop; ++turn)
            EXPECT_EQ(dataset.query<IDataset>()->Rename(Bstr(turn % 2 ? "a.tif" : "b.tif")), S_OK);
    });
    int last = 0;
    for (const auto start = Clock::now(); Clock::now() - start < std::chrono::seconds(2);) {
        check(edits->BeginOperation());
        check(bandOf(dataset).query<IRawPixels>()->Write(newPnt(11, 9).get(), filled(1, 1, ++last).get()));
        check(edits->EndOperation());
        ASSERT_EQ(edits->Commit(), S_OK) << last;
    }
    stop = true;
    // The name has to be at rest before the pixel is read and the folder is listed.
    renaming.join();
    EXPECT_EQ(valueIn(full(dataset), 11, 9), last);
    EXPECT_EQ(listing().size(), 1u);
}

// Each read gives the pixels from before or after the change, also through a raster that was opened long ago.
TEST_F(BesideOthers, AFunctionsArgumentsChangeWhileItIsRead) {
    const auto sum = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    check(sum->PutValue(Bstr("Raster"), Variant(make("a.tif"))));
    check(sum->PutValue(Bstr("Raster2"), Variant(1000)));
    const auto computed = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(computed->Init(create<IUnknown>(classes::ArithmeticFunction).get(), sum.get()));
    const auto dataset = computed.query<IRasterDataset>();
    const double own = valueAt(11, 9);
    // Opened before any change of the arguments, and read again after the last one.
    const Ref<IRaster> held = full(dataset);
    std::atomic<bool> stop = false;
    std::atomic<int> reads = 0;
    {
        std::vector<std::jthread> readers;
        for (int i = 0; i < 4; ++i)
            readers.emplace_back([&, i, layer = full(dataset)] {
                for (; !stop; ++reads) {
                    // Odd threads keep reading one raster, even ones open a new raster for each
                    // read.
                    const double value = valueIn(i % 2 ? layer : full(dataset), 11, 9) - own;
                    ASSERT_TRUE(value == 1000 || value == 2000) << value;
                }
            });
        // Runs until there were both 300 changes and 300 reads. A failed assertion ends its
        // reader, so without `HasFailure` the reads might never reach 300.
        for (int turn = 0; (turn < 300 || reads < 300) && !HasFailure(); ++turn) {
            // Turn 0 puts 2000, as the argument is 1000 already.
            check(sum->PutValue(Bstr("Raster2"), Variant(turn % 2 ? 1000 : 2000)));
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        stop = true;
    }
    for (const double added : {5., 7.}) {
        check(sum->PutValue(Bstr("Raster2"), Variant(added)));
        EXPECT_EQ(valueIn(held, 11, 9), own + added);
    }
    // The unknown operation is accepted here and fails when pixels are read. That failure must not
    // stick: with a valid operation the same raster works again, and subtracts the 7 put last.
    check(sum->PutValue(Bstr("Operation"), Variant(77)));
    const Ref<IPixelBlock> pixel = newPixelBlock({1, 1, 1, PT_F64});
    EXPECT_TRUE(failed(held->Read(newPnt(11, 9).get(), pixel.get())));
    check(sum->PutValue(Bstr("Operation"), Variant(int32_t{ArithmeticMinus})));
    EXPECT_EQ(valueIn(held, 11, 9), own - 7);
}

}  // namespace
}  // namespace vexa
