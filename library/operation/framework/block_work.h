// Iterative work on the blocks of a raster:
//
//   1. Every block runs once. A run returns the blocks that its changes affect, and these run again.
//   2. When no block has to run, `nextStage` tells whether there is another stage, which begins with 1.
//   3. Every block is saved.
//
// Several blocks run at a time, on any threads, but the same block never runs twice at once. `prepare`, `nextStage` and
// `finish` are called on the caller's thread while no block runs. An exception ends the work.
#pragma once

#include "operation/framework/block_grid.h"

#include <vexa/commands.h>

#include <string>
#include <vector>

namespace vexa {

class BlockWork {
public:
    virtual ~BlockWork() = default;

    virtual void prepare(const BlockGrid&) {}
    // `first` is true for the block's first run in this stage. Returns the numbers of the blocks that have to run or
    // run again.
    virtual std::vector<int32_t> run(int32_t block, bool first) = 0;
    virtual bool nextStage() { return false; }
    virtual void save(int32_t block) = 0;
    virtual int64_t bytesFor(int32_t) const { return 0; }  // memory that a thread needs to run or save this block
    // What the caller's progress bar shows: the number of stages, 0 if unknown, and a text for the current stage.
    virtual int32_t stages() const { return 1; }
    virtual std::string stageText() const { return {}; }
    virtual void finish() {}
    // Whether `finish` reports progress of its own, as the building of pyramids does. The bar of the blocks ends then.
    virtual bool finishReports() const { return false; }

    // Times of the last run in seconds, summed over all blocks: the work itself, and the work including the transport
    // to workers.
    struct Effort {
        double workingSeconds = 0, waitingSeconds = 0;
    };
    Effort effort;
};

// To be called regularly by long runs, about every million steps. Raises E_ABORT if the caller has cancelled.
void stopIfCancelled();
// Reports the progress of a block's run or save, from 0 to 1, to the caller's progress bar.
void reportProgress(double done);

// Runs the blocks on the workers of an executor. `cancel` may be null. It is checked on the caller's thread, and also
// provides the progress bar.
void runBlocks(BlockWork& work, const BlockGrid& grid, ICommandExecution* workers, ITrackCancel* cancel = nullptr);
void runBlocks(BlockWork& work, const BlockGrid& grid, int32_t threads, ITrackCancel* cancel = nullptr);

}  // namespace vexa
