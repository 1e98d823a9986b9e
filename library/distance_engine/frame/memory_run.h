/*
 * Cuts the raster into blocks, loads them, and runs the engine on them in rounds. After its run a
 * block leaves its changed strips with the neighbours, which read them in the next round. A round
 * without such news is the last, and only then are the results written. The blocks share one
 * result object, whose bands must exist before the hosts write to them. Counters and news are
 * changed under a mutex while the workers run.
 */
#pragma once
// Runs a complete distance accumulation on rasters in memory, for tests and benchmarks. The raster can be divided into
// blocks of any size, as an operation would do it.

#include "distance_engine/frame/engine.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace vexa::fmm {

// Values row by row. An empty mask means that all are valid.
struct MemoryRaster {
    // Needs a value for each cell of the raster in the settings, because `readInput` uses that
    // box's index.
    std::vector<double> values;
    std::vector<std::uint8_t> validity;
};

// A request with its rasters. The settings tell which of them are used.
struct DistanceCase {
    DistanceSettings settings;
    std::map<Input, MemoryRaster> inputs;

    // The flags tell the engine which optional inputs to read. The source has none, because every
    // run reads it.
    void bind(Input input, MemoryRaster raster) {
        BoundInputs& bound = settings.inputs;
        switch (input) {
            case Input::source: break;
            case Input::value: bound.value = true; break;
            case Input::cost: bound.cost = true; break;
            case Input::surface: bound.surface = true; break;
            case Input::horizontal: bound.horizontal = true; break;
            case Input::vertical: bound.vertical = true; break;
            case Input::destinations: bound.destinations = true; break;
        }
        inputs[input] = std::move(raster);
    }
};

// The results, as bands over the whole raster. Cells without data contain `noData`.
struct DistanceResults {
    static constexpr double noData = -9999;
    // The bands of a result keep the order in which they were added, such as id, source row and
    // source column for the allocation.
    std::map<Output, std::vector<std::vector<double>>> bands;
    bool valueWarning = false;
    std::int64_t sourcesDropped = 0;
    int runs = 0;  // number of block runs

    // Throws if the distance wasn't among the wanted outputs.
    const std::vector<double>& distance() const { return bands.at(Output::distance)[0]; }
};

struct BlockCut {
    // `BlockDriver` limits both to the size of the raster, so the default is a single block.
    int width = 1 << 30, height = 1 << 30;
    int threads = 1;  // number of blocks that run in parallel
};

// The host of one block.
class MemoryHost : public Host {
public:
    // Both are kept as references and must outlive the host.
    MemoryHost(const DistanceCase& request, DistanceResults& results) : request_(request), results_(results) {}

    void readInput(Input input, const Box& box, InputPixels& pixels) override {
        const MemoryRaster& raster = request_.inputs.at(input);
        const Box& fullRaster = request_.settings.raster;
        pixels.values.assign(box.cells(), 0);
        pixels.validity.assign(box.cells(), 0);
        std::int64_t i = 0;
        for (int row = box.row; row < box.endRow(); ++row)
            for (int c = box.column; c < box.endColumn(); ++c, ++i) {
                // In a raster of 360 columns, -1 becomes 359 and 360 becomes 0. Rows aren't
                // wrapped, so cells above or below the raster stay invalid.
                const int column = request_.settings.wrapAround ? (c + fullRaster.width) % fullRaster.width : c;
                if (!fullRaster.contains(column, row)) continue;
                const std::int64_t from = fullRaster.at(column, row);
                pixels.values[i] = raster.values[from];
                pixels.validity[i] = raster.validity.empty() || raster.validity[from];
            }
    }

    void writeOutput(Output output, const Box& box, const OutputPixels& pixels) override {
        for (std::size_t b = 0; b < pixels.bands.size(); ++b)
            std::visit(
                [&](const auto& band) {
                    // `i` follows the pixels of the box, while the target index is that of the
                    // whole raster.
                    std::int64_t i = 0;
                    for (int row = box.row; row < box.endRow(); ++row)
                        for (int column = box.column; column < box.endColumn(); ++column, ++i)
                            results_.bands[output][b][request_.settings.raster.at(column, row)] =
                                pixels.validity[i] ? static_cast<double>(band[i]) : DistanceResults::noData;
                },
                pixels.bands[b]);
    }

private:
    const DistanceCase& request_;
    DistanceResults& results_;
};

// Runs the blocks until none of them changes any more, and then writes all results.
class BlockDriver {
public:
    BlockDriver(const DistanceCase& request, const BlockCut& cut) : request_(request), blockCut_(cut) {
        DistanceSettings& settings = request_.settings;
        const Box& raster = settings.raster;
        blockCut_.width = std::min(cut.width, raster.width);
        blockCut_.height = std::min(cut.height, raster.height);
        // Rounds up, so that a smaller last block takes the remainder: 10 columns in blocks of 4
        // give 3 blocks, the last with 2 columns.
        columns_ = (raster.width + blockCut_.width - 1) / blockCut_.width;
        rows_ = (raster.height + blockCut_.height - 1) / blockCut_.height;
        // This must be set before the blocks are built, because they hand these settings to their
        // tiles.
        settings.singleBlock = columns_ * rows_ == 1;
        for (int r = 0; r < rows_; ++r)
            for (int c = 0; c < columns_; ++c) {
                const Box core = intersection(
                    raster, {c * blockCut_.width, r * blockCut_.height, blockCut_.width, blockCut_.height});
                // The margin makes the boxes of neighbours overlap, while their cores don't.
                blocks_.push_back(std::make_unique<Block>(core.grown(settings.margin), request_, results_));
            }
        const WantedOutputs& out = settings.outputs;
        const auto bands = [&](Output output, bool wanted, int count) {
            if (wanted)
                results_.bands[output].assign(count, std::vector<double>(raster.cells(), DistanceResults::noData));
        };
        // The numbers of bands must agree with what `resultsOf` adds, because `writeOutput`
        // doesn't create missing bands.
        bands(Output::distance, out.distance, 1 + out.localDirectionAsBand);
        bands(Output::localDirection, out.localDirection, 1);
        bands(Output::allocation, out.allocation, 1 + 2 * out.sourceLocationAsBand);
        bands(Output::globalDirection, out.globalDirection, 1);
        bands(Output::sourceLocation, out.sourceLocation, 2);
        bands(Output::backlink, out.backlink, 1);
    }

    // Moves the results out at the end, so a driver can run only once.
    DistanceResults run() {
        forAll([&](int b) {
            CreateEngineBlock(blocks_[b]->tiles);
            const std::lock_guard lock(mutex_);
            results_.sourcesDropped += blocks_[b]->tiles.sourcesDropped();
        });
        for (bool first = true; first || anyNews(); first = false) {
            // The strips of the last round become the input of this one. New strips go to `news`,
            // so an inbox doesn't change while its block reads it, and no block depends on how far
            // the others are in the same round.
            for (auto& block : blocks_) {
                block->inbox.swap(block->news);
                block->news.clear();
            }
            forAll([&](int b) { runBlock(b, first); });
        }
        forAll([&](int b) { WriteEngineOutputs(blocks_[b]->tiles); });
        return std::move(results_);
    }

private:
    struct Block {
        Block(const Box& box, const DistanceCase& request, DistanceResults& results)
            : host(request, results), tiles(request.settings, host, box) {}
        // Must be declared before `tiles`, whose constructor takes it.
        MemoryHost host;
        Tiles tiles;
        std::vector<StatePixels> inbox, news;  // changed strips from neighbours: for this round, and for the next one
    };

    void runBlock(int b, bool first) {
        Block& block = *blocks_[b];
        // Without changed strips from outside, another run has nothing to work on. It isn't
        // counted in `runs` either.
        if (!first && block.inbox.empty()) return;
        std::vector<const StatePixels*> neighbours;
        for (const StatePixels& strip : block.inbox) neighbours.push_back(&strip);
        const RunReport report = runEngineBlock(block.tiles, {first, neighbours});
        for (int side = 0; side < 8; ++side) {
            if (report.changes[side] == 0) continue;
            // In a grid of 3 columns, block 5 is at column 2 of row 1. Its eastern neighbour would
            // be column 3, which wraps to 0 or, in a raster without wrapping, is skipped.
            int column = b % columns_ + blocksAround[side].column;
            const int row = b / columns_ + blocksAround[side].row;
            if (request_.settings.wrapAround) column = (column + columns_) % columns_;
            if (column < 0 || column >= columns_ || row < 0 || row >= rows_) continue;
            // Made before taking the lock, so that other threads don't wait for it.
            StatePixels news = block.tiles.stateFor(side);
            const std::lock_guard lock(mutex_);
            blocks_[row * columns_ + column]->news.push_back(std::move(news));
        }
        const std::lock_guard lock(mutex_);
        results_.valueWarning |= report.valueWarning;
        ++results_.runs;
    }

    // Reads the lists without a lock, so call it only between two calls of `forAll`, when no
    // worker is running.
    bool anyNews() const {
        return std::any_of(blocks_.begin(), blocks_.end(), [](const auto& block) { return !block->news.empty(); });
    }

    // The threads draw block numbers from a shared counter, so each block is handled once and a
    // slow one doesn't hold up the rest. The calling thread works too.
    template<class Work> void forAll(Work work) {
        std::atomic<std::size_t> next = 0;
        const auto worker = [&] {
            for (std::size_t b = next++; b < blocks_.size(); b = next++) work(static_cast<int>(b));
        };
        // Declared after `next` and `worker`, so the threads are joined while these still exist.
        // This also makes `forAll` return only when all blocks are done, which the rounds rely on.
        std::vector<std::jthread> others;
        for (int t = 1; t < blockCut_.threads; ++t) others.emplace_back(worker);
        worker();
    }

    // A copy, because the constructor changes its settings.
    DistanceCase request_;
    BlockCut blockCut_;
    int columns_, rows_;
    DistanceResults results_;
    // Declared after the request and the results, to which the hosts refer, so that the blocks are
    // destroyed first.
    std::vector<std::unique_ptr<Block>> blocks_;
    std::mutex mutex_;
};

inline DistanceResults runDistance(const DistanceCase& request, const BlockCut& cut = {}) {
    return BlockDriver(request, cut).run();
}

}  // namespace vexa::fmm
