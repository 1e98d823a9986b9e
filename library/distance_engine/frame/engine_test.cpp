/*
 * Runs the engine on small rasters to check its behaviour around the actual search: that a host
 * can stop it by throwing, that results don't depend on where the cells are stored or how many
 * threads read, and that settings which can't work end in an exception. The cases for whole runs
 * start from `plain` and change single settings. Where results matter, the same case is run before
 * and after the change and both are compared.
 */
#include "distance_engine/frame/engine.h"

#include "distance_engine/frame/memory_run.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace vexa::fmm {
namespace {

// A single source in the middle of a plain without obstacles.
DistanceCase plain(int width, int height) {
    DistanceCase request;
    request.settings.raster = {0, 0, width, height};
    request.settings.networkDistance = true;
    // All cells hold 4, but only the one whose validity is set below is a source.
    MemoryRaster source{std::vector<double>(request.settings.raster.cells(), 4),
                        std::vector<std::uint8_t>(request.settings.raster.cells())};
    source.validity[request.settings.raster.at(width / 2, height / 2)] = true;
    request.bind(Input::source, source);
    return request;
}

// Throws on the third share of progress, or as soon as `patience` is used up. A negative number
// tells no share and costs patience instead, so a test can choose which limit is reached first.
class ImpatientHost : public MemoryHost {
public:
    using MemoryHost::MemoryHost;
    void progress(double done) override {
        if (done >= 0) shares.push_back(done);
        else --patience;
        if (shares.size() == 3 || patience == 0) throw std::runtime_error("stop");
    }
    int patience = 3;  // the number of calls that tell no progress
    std::vector<double> shares;
};

TEST(DistanceEngine, TellsItsProgressAndCanBeCancelled) {
    DistanceCase request = plain(200, 200);
    DistanceResults results;
    ImpatientHost host(request, results);
    Tiles tiles(request.settings, host, request.settings.raster);
    CreateEngineBlock(tiles);
    EXPECT_THROW(runEngineBlock(tiles, {}), std::runtime_error);  // while it searches the sources
    EXPECT_TRUE(host.shares.empty());
    // Leaves room for the calls that passes over the block make for each row, so that this time
    // the shares reach their limit.
    host.patience = 1000;
    EXPECT_THROW(runEngineBlock(tiles, {}), std::runtime_error);
    // Every 4096 cells, or sooner on a busy machine.
    ASSERT_EQ(host.shares.size(), 3);
    for (std::size_t i = 0; i < 3; ++i) {
        EXPECT_GT(host.shares[i], i == 0 ? 0 : host.shares[i - 1]);
        // 4e4 is the number of cells, 200 × 200, so the limits are 0.1024, 0.2048 and 0.3072.
        EXPECT_LE(host.shares[i], static_cast<double>(i + 1) * 4096 / 4e4);
    }

    // Cancelling also works while other threads read.
    request.settings.threads = 2;
    // This gives at least 16 tiles. The host is called after each of them, so its patience ends
    // long before all are read.
    request.settings.tileWidth = request.settings.tileHeight = 50;
    ImpatientHost another(request, results);
    Tiles unread(request.settings, another, request.settings.raster);
    EXPECT_THROW(CreateEngineBlock(unread), std::runtime_error);
}

TEST(DistanceEngine, TellsItsProgressWhereStepsWaitForTheDisk) {
    const DistanceCase request;
    DistanceResults results;
    ImpatientHost host(request, results);
    // 192 steps are far fewer than 4096, so it must be the time they take that leads to calls of
    // the host.
    StepProgress progress(host, 192);
    const auto takeSlowSteps = [&] {
        for (int i = 0; i < 192; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            progress.Step();
        }
    };
    EXPECT_THROW(takeSlowSteps(), std::runtime_error);
}

TEST(DistanceEngine, CellsThatHaveNoPlaceAreAnError) {
    DistanceCase request = plain(1000, 1000);
    request.settings.memoryBudget = 1;
    request.settings.scratchFolder = "/no/such/folder";
    EXPECT_THROW(runDistance(request), std::system_error);
}

TEST(DistanceEngine, KeepsInMemoryWhatFitsThere) {
    DistanceCase request = plain(700, 500);
    const std::vector<double> expected = runDistance(request).distance();
    request.settings.memoryBudget = 3 << 20;  // for less than half of the cells
    EXPECT_EQ(runDistance(request).distance(), expected);
}

TEST(DistanceEngine, LeavesMemoryToOthersThatWerePromisedTheSame) {
    DistanceCase request = plain(700, 500);
    const std::vector<double> expected = runDistance(request).distance();
    // The budget alone would suffice, so the planes are first tried in memory. What is set aside
    // for others makes that attempt fail.
    request.settings.memoryBudget = std::int64_t{1} << 30;
    request.settings.bytesForOthers = std::int64_t{1} << 60;
    DistanceResults results;
    MemoryHost host(request, results);
    EXPECT_FALSE(Tiles(request.settings, host, request.settings.raster).cells.isInMemory());
    EXPECT_EQ(runDistance(request).distance(), expected);
}

TEST(DistanceEngine, ThreadsShareReadingAndWriting) {
    DistanceCase request = plain(150, 100);
    // Every 185th cell becomes a source, since `i` must be a multiple of both 37 and 5. Their
    // values differ, so that a mix-up of sources between threads would show in the allocation.
    for (std::size_t i = 0; i < 15000; i += 37) {
        request.inputs[Input::source].validity[i] = i % 5 == 0;
        request.inputs[Input::source].values[i] = static_cast<double>(i);
    }
    request.settings.tileWidth = request.settings.tileHeight = 16;
    request.settings.geodesic = true;
    request.settings.outputs = {.localDirection = true, .allocation = true, .globalDirection = true};
    const auto alone = runDistance(request).bands;
    request.settings.threads = 8;
    EXPECT_EQ(runDistance(request).bands, alone);
}

TEST(DistanceEngine, BlocksNarrowerThanTheirMarginAreRefused) {
    DistanceCase request = plain(20, 20);
    request.settings.margin = 4;
    EXPECT_THROW(runDistance(request, {.width = 3}), std::invalid_argument);
    // The last block would be narrower than its margin.
    EXPECT_THROW(runDistance(request, {.width = 9}), std::invalid_argument);
    // A core exactly as wide as the margin is still enough: 20 columns make five blocks of 4,
    // whereas a width of 9 leaves 9, 9 and 2.
    EXPECT_NO_THROW(runDistance(request, {.width = 4}));
}

}  // namespace
}  // namespace vexa::fmm
