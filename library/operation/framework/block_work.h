// Work that goes over a raster block by block, again and again, until nothing changes:
//
//   1. every block runs once; a run tells which blocks have heard something new by it, and these run again;
//   2. when nobody has news, `nextStage` says whether all that starts over for another stage;
//   3. every block is saved.
//
// Blocks run on any thread, several at a time, but never one block twice at once. `prepare`, `nextStage` and `finish`
// run on the caller's thread while no block runs. Whatever is thrown ends the whole.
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
    // `first`: its first run in this stage. Answers the numbers of the blocks that have to run (again).
    virtual std::vector<int32_t> run(int32_t block, bool first) = 0;
    virtual bool nextStage() { return false; }
    virtual void save(int32_t block) = 0;
    virtual int64_t bytesFor(int32_t) const { return 0; }  // that a thread needs to run or save this block
    // For the caller's bar: how many stages there are, or 0 when nobody knows; and what the present one does.
    virtual int32_t stages() const { return 1; }
    virtual std::string stageText() const { return {}; }
    virtual void finish() {}

    // Of the latest run, in seconds: what all its blocks took together, without and with their way to the worker and back.
    struct Effort {
        double working = 0, waiting = 0;
    };
    Effort effort;
};

// Long runs call it every million steps or so: it raises E_ABORT when the caller wants to stop.
void stopIfCancelled();
// From a long run or while a block is saved: which part of that is done, from 0 to 1. It moves the caller's bar.
void tellShare(double done);

// On the workers of an executor. `cancel` may be null; it is asked on the caller's thread, and its bar shows how far
// things are.
void runBlocks(BlockWork& work, const BlockGrid& grid, ICommandExecution* workers, ITrackCancel* cancel = nullptr);
void runBlocks(BlockWork& work, const BlockGrid& grid, int32_t threads, ITrackCancel* cancel = nullptr);

}  // namespace vexa
