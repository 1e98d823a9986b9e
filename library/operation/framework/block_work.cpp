/*
 * Runs the blocks of a BlockWork as commands on an executor. The executor draws commands from a
 * Schedule, which keeps the queue of blocks, and `runPrepared` collects the results on the
 * caller's thread. Each finished task goes back to the Schedule, which queues the blocks it names;
 * the next stage, and at last the saving, begins when the queue is empty and no command is under
 * way. While a command runs, two thread-local pointers connect its thread with the caller's
 * cancelling and with the block's progress.
 */
#include "operation/framework/block_work.h"

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/progress.h"
#include "platform/core/still_wanted.h"
#include "platform/core/usable_memory.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <deque>

namespace vexa {
namespace {

thread_local ITrackCancel* currentCancel = nullptr;           // of the run that this thread works for
thread_local std::atomic<double>* currentProgress = nullptr;  // of the block that this thread runs

enum class Pass { run, save };

using Clock = std::chrono::steady_clock;
double secondsSince(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

// Goes out with the block and pass filled in and comes back with `news` and `seconds`. `sendTime`
// is set as the Schedule creates the task, so the waiting time also covers the way to the worker
// and back.
struct BlockTask {
    BlockWork* work = nullptr;
    int32_t block = 0;
    Pass pass = Pass::run;
    bool isFirst = false;
    std::atomic<double>* share = nullptr;
    std::vector<int32_t> news;  // blocks that have to run as a consequence
    Clock::time_point sendTime = Clock::now();
    double seconds = 0;
};

// A block's run as a command for the executor. It can't be serialised, so workers get the object itself.
class BlockCommand final : public Object<BlockCommand, IRasterCommand3> {
public:
    explicit BlockCommand(BlockTask task) : task(std::move(task)) {}
    BlockTask task;
    static constexpr Guid clsid{"A3C1E0D7-52B8-4F69-9E14-6B0D7F2C8A35"};

    HRESULT get_Name(BSTR* name) override { return give(name, "Bellman"); }
    HRESULT get_ID(int32_t* id) override { return give(id, task.block); }
    HRESULT get_Argument(VARIANT* argument) override { return argument ? *argument = VARIANT{}, S_OK : E_POINTER; }
    HRESULT Init(BSTR, int32_t, VARIANT) override { return E_NOTIMPL; }
    HRESULT get_MachineName(BSTR* name) override { return give(name, ""); }
    HRESULT put_MachineName(BSTR) override { return S_OK; }
    HRESULT get_CanExecute(VARIANT_BOOL* can) override { return give(can, true); }
    HRESULT Execute(VARIANT*) override {
        currentCancel = cancel_.get();
        currentProgress = task.share;
        // Taken before the clock starts, so waiting for memory counts as waiting and not as
        // working time.
        const MemoryTurn turn(task.work->bytesFor(task.block));
        const Clock::time_point start = Clock::now();
        // `guarded` turns an exception into a result code, so the lines below also reset the
        // thread's pointers after a failed run. Left in place, they could outlast the run that
        // they point to.
        const HRESULT result = guarded([&] {
            if (task.pass == Pass::save) task.work->save(task.block);
            else task.news = task.work->run(task.block, task.isFirst);
        });
        task.seconds = secondsSince(start);
        currentCancel = nullptr;
        currentProgress = nullptr;
        return result;
    }
    PROPERTY_OBJECT(ITrackCancel, TrackCancel, cancel_);

private:
    Ref<ITrackCancel> cancel_;
};

// Decides which block runs when. All methods run on the caller's thread.
class Schedule final : public Object<Schedule, IRasterCommands> {
public:
    // The limit on runs grows with the sides of a block: 256 by 256 cells allow 64 + 16 * 512 =
    // 8256 runs per stage.
    Schedule(BlockWork& work, const BlockGrid& grid)
        : work_(work),
          blocks_(static_cast<size_t>(grid.count())),
          shares_(blocks_.size()),
          mostRuns_(64 + 16 * (int64_t{grid.blockWidth} + grid.blockHeight)) {
        startStage();
    }

    // Gives a command, or E_COMMANDS_IN_FLIGHT while the queue is empty but a running block may
    // still name others, or S_FALSE once the saving has nothing left to hand out or wait for.
    HRESULT Next(IRasterCommand** command) override {
        return vexa::guarded([&]() -> HRESULT {
            while (queue_.empty()) {
                if (inFlight_ > 0) return E_COMMANDS_IN_FLIGHT;
                if (pass_ == Pass::save) return S_FALSE;
                if (work_.nextStage()) ++stage_;
                else pass_ = Pass::save;
                startStage();
            }
            const int32_t index = queue_.front();
            queue_.pop_front();
            Block& block = blocks_[static_cast<size_t>(index)];
            block.isQueued = false;
            block.isRunning = true;
            ++inFlight_;
            if (++block.runs > mostRuns_)
                fail(E_FAIL, "The operation doesn't come to an end: its values grow round and round.");
            std::atomic<double>& share = shares_[static_cast<size_t>(index)];
            return give(command, make<BlockCommand>(BlockTask{&work_, index, pass_, block.runs == 1, &share}));
        });
    }

    void finishTask(const BlockTask& task) {
        --inFlight_;
        ++finishedBlockCount_;
        work_.effort.workingSeconds += task.seconds;
        work_.effort.waitingSeconds += secondsSince(task.sendTime);
        Block& block = blocks_[static_cast<size_t>(task.block)];
        // Must come before `add`, which would otherwise only mark the block to run again, with no
        // later finish to queue it.
        block.isRunning = false;
        // The finished count now covers this block; its share would count it twice.
        shares_[static_cast<size_t>(task.block)] = 0;
        if (std::exchange(block.runsAgain, false)) add(task.block);
        for (const int32_t index : task.news) add(index);
    }

    static constexpr int64_t positions = 2000;  // on the progress bar; half of them are for saving

    // The position of the progress bar, which never decreases. Only the first run of each block counts, as the number
    // of repeated runs is unknown.
    int64_t position() {
        // An example with 4 blocks in a single stage: 2 finished and one half done give 2.5 / 4 =
        // 0.625, which is halved to 0.3125, position 625. With an unknown number of stages, each
        // takes half of what is left: 0.5, then 0.25.
        double finishedShare = static_cast<double>(finishedBlockCount_);
        for (const std::atomic<double>& share : shares_) finishedShare += share;
        finishedShare /= static_cast<double>(blocks_.size());
        if (pass_ == Pass::save) {
            finishedShare = (1 + std::min(finishedShare, 1.0)) / 2;
        } else {
            const int32_t stages = work_.stages();
            const double left = stages > 0 ? 1 - static_cast<double>(stage_) / stages : std::ldexp(1, -stage_),
                         own = stages > 0 ? 1.0 / stages : left / 2;
            // Repeated runs also raise the finished count, so the share can pass 1. The cap keeps
            // a stage from filling its part of the bar before it ends.
            finishedShare = (1 - left + std::min(finishedShare, 0.98) * own) / 2;
        }
        highestPosition_ = std::max(highestPosition_, static_cast<int64_t>(finishedShare * positions));
        return highestPosition_;
    }

private:
    struct Block {
        int64_t runs = 0;  // in this stage
        bool isQueued = false, isRunning = false, runsAgain = false;
    };

    // Called only while no block is queued or running, as it forgets the state of all blocks.
    void startStage() {
        finishedBlockCount_ = 0;
        for (size_t i = 0; i < blocks_.size(); ++i) {
            blocks_[i] = {};
            add(static_cast<int32_t>(i));
        }
    }
    // A block is queued at most once, however many others name it. A running one is only marked,
    // and `finishTask` queues it afterwards, so that it sees the latest changes and never runs
    // twice at once.
    void add(int32_t index) {
        Block& block = blocks_[static_cast<size_t>(index)];
        if (block.isRunning) block.runsAgain = true;
        else if (!std::exchange(block.isQueued, true)) queue_.push_back(index);
    }

    BlockWork& work_;
    std::vector<Block> blocks_;
    std::vector<std::atomic<double>> shares_;  // progress of the runs that are under way
    const int64_t mostRuns_;
    std::deque<int32_t> queue_;
    size_t inFlight_ = 0;
    int64_t finishedBlockCount_ = 0,
            highestPosition_ = 0;  // finished blocks of this stage; the highest position so far
    int32_t stage_ = 0;
    Pass pass_ = Pass::run;
};

}  // namespace

void stopIfCancelled() {
    VARIANT_BOOL goOn = VARIANT_TRUE;
    if (currentCancel && (currentCancel->Continue(&goOn) != S_OK || !goOn)) fail(E_ABORT, "The operation was stopped.");
}

void reportProgress(double done) {
    if (currentProgress) *currentProgress = std::clamp(done, 0.0, 1.0);
}

namespace {

// Waits for the next result, and keeps the caller's progress bar moving. Null if there is none yet.
HRESULT nextResult(const Ref<IRasterCommandResults>& results, Ref<IRasterCommandResult>& result) {
    constexpr int32_t pause = 100;
    // A wait that ends after the pause gives S_OK with a null result, so the caller can move the
    // bar and ask again.
    if (const auto patient = results.query<IRasterCommandResults3>()) {
        const HRESULT answer = patient->NextResult(pause, result.out());
        return answer == E_PENDING ? S_OK : check(answer);
    }
    Ref<IUnknown> next;
    const HRESULT answer = check(results->Next(next.out()));
    result = next.query<IRasterCommandResult>();
    return answer;
}

void runPrepared(BlockWork& work, const BlockGrid& grid, ICommandExecution* workers, ITrackCancel* cancel) {
    work.effort = {};
    const Ref<Schedule> schedule = make<Schedule>(work, grid);
    RasterStatusHelper status(cancel);
    std::string text = work.stageText();
    status.FireStart(Schedule::positions, text);
    Ref<IRasterCommandResults> results;
    try {
        check(workers->Execute(schedule.get(), cancel, results.out()));
        for (Ref<IRasterCommandResult> result; nextResult(results, result) == S_OK; result = nullptr) {
            if (result) {
                Ref<IRasterCommand> command;
                int32_t code = S_OK;
                check(result->get_Status(&code));
                // The block's own result code, apart from that of the call above: an exception in
                // a run ends the whole work here.
                check(code);
                check(result->get_Command(command.out()));
                // The cast holds because `Schedule::Next` creates no other kind of command.
                schedule->finishTask(static_cast<BlockCommand*>(command.get())->task);
            }
            status.FirePosition(schedule->position());
            if (work.stageText() == text) continue;
            text = work.stageText();
            status.FireMessage(text);
        }
    } catch (...) {
        workers->Cancel();  // waits until no worker uses these blocks
        throw;
    }
    if (work.finishReports()) status.Reset();
    const StillWanted asking([&] { status.FireSteps(0); });
    work.finish();
}

}  // namespace

void runBlocks(BlockWork& work, const BlockGrid& grid, ICommandExecution* workers, ITrackCancel* cancel) {
    work.prepare(grid);
    runPrepared(work, grid, workers, cancel);
}

void runBlocks(BlockWork& work, const BlockGrid& grid, int32_t threads, ITrackCancel* cancel) {
    // Comes first, so that `bytesFor` can rely on the grid.
    work.prepare(grid);
    // Threads beyond those that get a MemoryTurn at once would only wait, and the allocator keeps freed memory for each.
    if (const int64_t bytes = grid.count() > 0 ? work.bytesFor(0) : 0; bytes > 0)
        threads = static_cast<int32_t>(std::min<int64_t>(threads, freeMemory() / 4 / bytes));
    const auto executor = create<ICommandExecutor>(classes::CommandExecutor);
    // The division above gives 0 if a block needs more than a quarter of the free memory: 8 GB
    // free and 3 GB per block make 8 / 4 / 3 = 0. One thread still has to do the work.
    check(executor->put_InstanceCount(std::max(1, threads)));
    runPrepared(work, grid, executor.get(), cancel);
}

}  // namespace vexa
