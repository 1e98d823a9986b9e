// The overhead of commands, compared with plain threads and with GDAL's programs on the same number of threads:
//
//     bench_commands [FOLDER]       the folder for the test rasters, which are kept
#include <vexa/generation.h>

#include "bench/stopwatch.h"
#include "command/commander.h"
#include "command/new_command.h"
#include "platform/com/attach.h"
#include "platform/com/give.h"
#include "platform/core/file.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"

#include <condition_variable>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <queue>
#include <thread>

using namespace vexa;

namespace {

// Times the command executor on several kinds of work, each next to a peer that does the same or a
// simpler job, and prints rows of a table with both times and their ratio. Commands makes the
// commands one by one, and run hands them to an executor and collects the results. The parts go
// from empty commands over pyramids and tiles in another projection to the helper that cuts its
// output itself, and then to statistics. Test rasters that exist already are used again.
constexpr int32_t workers = 8;

// Does no work, so what is measured is the cost of making, passing on and answering a command.
HRESULT nothing(const Args&, Variant&) { return S_OK; }
// The commands in main refer to this handler by the name Empty, so the two must agree. As an
// object at namespace scope it is there before main starts.
CommandHandler empty{"Empty", &nothing, ""};

// Makes each command only when it is asked for, so a hundred thousand need not exist at once. The
// number passed to make_ runs from 0 to count - 1.
class Commands final : public Object<Commands, IRasterCommands> {
public:
    Commands(int32_t count, std::function<Ref<IRasterCommand>(int32_t)> make) : count_(count), make_(std::move(make)) {}
    HRESULT Next(IRasterCommand** command) override {
        // The end is a null command with S_FALSE, and asking again gives the same answer.
        if (next_ == count_) return *command = nullptr, S_FALSE;
        // The number moves on before the command is made, so a number whose command fails to be
        // made is not tried again.
        return guarded([&] { return give(command, make_(next_++)); });
    }

private:
    const int32_t count_;
    int32_t next_ = 0;
    const std::function<Ref<IRasterCommand>(int32_t)> make_;
};

// Runs the commands and waits for all results. The first one with a failed status throws and so
// ends the benchmark, rather than leaving a time for work that was not done.
void run(int32_t count, std::function<Ref<IRasterCommand>(int32_t)> make) {
    const auto executor = create<ICommandExecutor>(classes::CommandExecutor);
    check(executor->put_InstanceCount(workers));
    Ref<IRasterCommandResults> results;
    // The namespace is needed because the parameter make hides the function of that name.
    check(executor->Execute(vexa::make<Commands>(count, std::move(make)).get(), nullptr, results.out()));
    // check() throws on failure but returns S_FALSE, which ends the loop.
    for (Ref<IUnknown> result; check(results->Next(result.out())) == S_OK;) {
        int32_t status = 0;
        check(result.query<IRasterCommandResult>()->get_Status(&status));
        check(status);
    }
}

// As plain as a pool with results can be: two queues.
void runPlain(int count) {
    std::mutex mutex;
    std::condition_variable work, done;
    std::queue<std::function<int()>> tasks;
    std::queue<int> results;
    bool stop = false;
    // Declared after the queues and the mutex, so it is destroyed before them: the threads are
    // joined while all they use still exists.
    std::vector<std::jthread> threads;
    for (int i = 0; i < workers; ++i)
        threads.emplace_back([&] {
            for (;;) {
                std::unique_lock lock(mutex);
                // The condition is tested under the lock, so a task added just before the wait is
                // not missed.
                work.wait(lock, [&] { return stop || !tasks.empty(); });
                // An empty queue here means stop. Tasks that are left are still done first.
                if (tasks.empty()) return;
                const auto task = std::move(tasks.front());
                tasks.pop();
                // The task runs without the lock, or the workers would take turns.
                lock.unlock();
                const int result = task();
                lock.lock();
                results.push(result);
                done.notify_one();
            }
        });
    for (int i = 0; i < count; ++i) {
        const std::lock_guard lock(mutex);
        tasks.emplace([i] { return i; });
        work.notify_one();
    }
    // Takes as many results as there were tasks, in whatever order they come.
    for (int i = 0; i < count; ++i) {
        std::unique_lock lock(mutex);
        done.wait(lock, [&] { return !results.empty(); });
        results.pop();
    }
    // Declared after the threads, so it is released before their destructors wait for them. In the
    // opposite order the workers could not get the mutex to see the stop.
    const std::lock_guard lock(mutex);
    stop = true;
    work.notify_all();
}

void makeRaster(const std::string& path, int32_t size) {
    NewRaster shape;
    shape.columns = shape.rows = size;
    shape.transform = {300000, 10, 0, 5600000, 0, -10};
    shape.reference = SpatialReference::fromCode(32633);
    shape.hasHoles = false;
    RasterWriter writer(path, formatNamed("TIFF"), shape);
    // One strip serves for the whole raster. All its cells are marked valid once, as only the
    // pixels change from strip to strip.
    const OwnedPlane strip(size, 256, PT_U8);
    strip.plane().valid.setAll();
    auto* pixels = static_cast<uint8_t*>(strip.plane().pixels);
    // Each strip is written with all its 256 rows, so the size must be a multiple of 256, as 12288
    // = 48 * 256 is.
    for (int32_t y = 0; y < size; y += 256) {
        // Steps of 40 cells in both directions plus a grain of 0 to 3. In row 257, column 80 gets
        // 80 / 40 + 257 / 40 = 8 before the grain. Sums over 255 wrap around in the byte, and the
        // unsigned product may wrap as well, where a signed one must not overflow.
        for (int32_t i = 0; i < size * 256; ++i)
            pixels[i] = static_cast<uint8_t>(i % size / 40 + (y + i / size) / 40 +
                                             (static_cast<uint32_t>(i) * 7919u >> 12 & 3));
        writer.write(0, y, {&strip.plane(), 1});
    }
    writer.finish();
}

// Takes the best of three rounds for each side and prints their ratio, which is below 1 where the
// commands are faster.
template<class Ours, class Theirs> void compare(const char* what, Ours&& ours, Theirs&& theirs) {
    const double a = bestSeconds(3, ours), b = bestSeconds(3, theirs);
    std::printf("| %s | %.3f | %.3f | %.2f |\n", what, a, b, a / b);
    // Shows each row at once, even if the output goes to a file or a pipe.
    std::fflush(stdout);
}

void shell(const std::string& command) {
    if (std::system((command + " > /dev/null").c_str()) != 0) fail(E_FAIL, command + " failed");
}

}  // namespace

int main(int count, char** words) {
    const std::string folder = count > 1 ? words[1] : "/tmp/vexa-bench-commands";
    std::filesystem::create_directories(folder);
    const std::string source = folder + "/source.tif", ours = folder + "/ours.tif", theirs = folder + "/theirs.tif";
    constexpr int32_t size = 12288;
    // Kept from an earlier run if it is there. After a change to the size or the pattern it has to
    // be deleted by hand.
    if (!fileExists(source)) makeRaster(source, size);

    // Each command also gets a new property set of its own, so making that is part of the
    // overhead.
    compare(
        "100,000 empty commands, plain threads",
        [] { run(100000, [](int32_t i) { return newCommand("Empty", i, Variant(newPropertySet())); }); },
        [] { runPlain(100000); });

    // Removes a raster with the pyramids and statistics beside it, which would otherwise be taken
    // for those of the new file. Files that don't exist are no error.
    const auto fresh = [&](const std::string& path) {
        for (const char* ending : {"", ".ovr", ".aux.xml"}) std::filesystem::remove(path + ending);
    };
    // Needed before the copies, as copy_file fails if the target exists.
    fresh(ours), fresh(theirs);
    std::filesystem::copy_file(source, ours);
    std::filesystem::copy_file(source, theirs);
    compare(
        "pyramids, gdaladdo -ro",
        [&] {
            // Without this the second round would find the pyramids of the first.
            std::filesystem::remove(ours + ".ovr");
            // A single command, so this measures the work inside it and not the handling of many.
            run(1, [&](int32_t i) {
                const auto argument = newPropertySet();
                setProperty(argument.get(), "Raster", ours);
                setProperty(argument.get(), "Resampling", 1);
                return newCommand("BuildPyramids", i, Variant(argument));
            });
        },
        [&] {
            std::filesystem::remove(theirs + ".ovr");
            shell("gdaladdo -ro -r average --config GDAL_NUM_THREADS 8 " + theirs + " 2 4 8 16 32 64");
        });

    // Into another projection, a tile of 1024 x 1024 cells a command.
    fresh(ours), fresh(theirs);
    const auto makeOutput = [&](const std::string& path) {
        // The extent is 204,800 m wide and high, which makes cells of 10 m.
        shell(
            "gdal_create -ot Byte -outsize 20480 20480 -a_srs EPSG:3857 -a_ullr 1350000 6554800 1554800 6350000 -co "
            "TILED=YES "
            "-co SPARSE_OK=YES " +
            path);
    };
    // Made once and outside the time. Each round writes the same 400 tiles into it again.
    makeOutput(ours);
    compare(
        "tiles in another projection, gdalwarp -multi",
        [&] {
            const Ref<ISpatialReference> mercator = newReference(SpatialReference::fromCode(3857));
            run(400, [&](int32_t i) {
                // Twenty tiles a row, each 1024 * 10 = 10240 m wide, counted from the upper left.
                // Tile 45 is in column 5 of row 2, so its left is 1401200 and its top 6534320. The
                // division by 20 must stay one of integers.
                const double left = 1350000 + i % 20 * 10240.0, top = 6554800 - i / 20 * 10240.0;
                const auto argument = newPropertySet();
                setProperty(argument.get(), "Raster", source);
                setProperty(argument.get(), "OutputURI", ours);
                setProperty(argument.get(), "Width", 1024);
                setProperty(argument.get(), "Height", 1024);
                setProperty(argument.get(), "Extent",
                            Variant(newEnvelope({left, top - 10240, left + 10240, top}, mercator.get())));
                return newCommand("GenerateRaster", i, Variant(argument));
            });
        },
        [&] {
            // gdalwarp would write into a file that exists, so it has to go for a new one to be
            // made.
            std::filesystem::remove(theirs);
            shell(
                "gdalwarp -q -multi -wo NUM_THREADS=8 -t_srs EPSG:3857 -te 1350000 6350000 1554800 6554800 -ts 20480 "
                "20480 -co TILED=YES " +
                source + " " + theirs);
        });

    // The same by the object that cuts the output itself, and what it measures of a raster.
    const auto helper = create<IGenerateRasterHelper>(classes::GenerateRasterHelper);
    check(helper->put_InstanceCount(workers));
    // Cells of 20 m here, and 10000 is no multiple of 1024, unlike the size of the output above.
    const auto makeSmaller = [&](const std::string& path) {
        std::filesystem::remove(path);
        shell(
            "gdal_create -ot Byte -outsize 10000 10000 -a_srs EPSG:3857 -a_ullr 1350000 6554800 1550000 6354800 -co "
            "TILED=YES -co SPARSE_OK=YES " +
            path);
    };
    const auto raster = openDataset(source);
    // The output is made anew by the second function, so gdal_create is kept apart from the work
    // that is timed.
    const double made = bestSeconds(
        5, [&] { check(helper->Generate(raster.get(), nullptr, openDataset(ours).get(), nullptr)); },
        [&] { makeSmaller(ours); });
    const double warped = bestSeconds(
        5,
        [&] {
            shell(
                "gdalwarp -q -multi -wo NUM_THREADS=8 -t_srs EPSG:3857 -te 1350000 6354800 1550000 6554800 -ts 10000 "
                "10000 -co TILED=YES " +
                source + " " + theirs);
        },
        [&] { std::filesystem::remove(theirs); });
    std::printf("| %s | %.3f | %.3f | %.2f |\n", "a raster made by tiles, gdalwarp -multi", made, warped,
                made / warped);

    const std::string packed = folder + "/packed.tif";
    // Kept for later runs like the source, and so is the large raster below.
    if (!fileExists(packed)) shell("gdal_translate -q -co TILED=YES -co COMPRESS=DEFLATE " + source + " " + packed);
    const std::string large = folder + "/large.tif";
    if (!fileExists(large)) shell("gdal_translate -q -co TILED=YES -outsize 24576 24576 " + source + " " + large);
    // The packed raster adds the cost of unpacking. The large one has twice the cells a side, so
    // four times as many, about 604 million.
    for (const auto& [path, title] : {std::pair(packed, "statistics of packed tiles, a plain read by as many threads"),
                                      {large, "statistics of plain tiles, a plain read by as many threads"}})
        compare(
            title,
            [&] { check(helper->ComputeStatisticsHistogram(openDataset(path).get(), nullptr, 1, 1, {}, nullptr)); },
            [&] {
                // Only reads the tiles and drops them, so the ratio shows what the statistics cost
                // beyond reading.
                readTiles(*RasterSource::open(path), 1024, 1024, [](const CellWindow&, std::span<const Plane>) {},
                          {.ahead = true});
            });
}
