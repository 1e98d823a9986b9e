/*
 * Runs an operation's blocks until none of them causes another run, and then saves each block.
 * Schedule hands out blocks as commands, an executor runs them on its workers, and the loop in
 * runBlocks returns each finished task to Schedule, which queues the blocks that the task names.
 * Once the queue is empty and no command is in flight, the stage is over; nextStage then decides
 * between another stage and the save pass. The work is prepared before the first command and
 * finished after the last.
 */
#include "operation/engine/block_work.h"

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/com/variant.h"
#include "platform/core/progress.h"
#include "platform/core/usable_memory.h"

#include <chrono>
#include <deque>

namespace vexa {
namespace {

// Doesn't own the object: the running command does. On a thread that runs no command it is null,
// and stopIfCancelled does nothing there.
thread_local ITrackCancel* asked = nullptr;  // of the run that this thread works for

enum class Pass { run, save };

using Clock = std::chrono::steady_clock;
double secondsSince(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

struct BlockTask {
    BlockWork* work = nullptr;
    int32_t block = 0;
    Pass pass = Pass::run;
    bool first = false;
    std::vector<int32_t> news;  // what came of it
    // Set when the task is handed out. The time from here until done goes into effort.waiting and
    // so includes the run itself, while `seconds` has the run alone.
    Clock::time_point sent = Clock::now();
    double seconds = 0;
};

// A block's run as the executor sees it. It can't be stored, so it goes to the worker itself.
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
        asked = cancel_.get();
        // Taken before the clock starts, so time spent here doesn't count as work.
        const MemoryTurn turn(task.work->bytesFor(task.block));
        const Clock::time_point start = Clock::now();
        // Exceptions become a result code here, so `asked` is cleared after a failure as well and
        // doesn't outlive the command.
        const HRESULT result = guarded([&] {
            if (task.pass == Pass::save) task.work->save(task.block);
            else task.news = task.work->run(task.block, task.first);
        });
        task.seconds = secondsSince(start);
        asked = nullptr;
        return result;
    }
    PROPERTY_OBJECT(ITrackCancel, TrackCancel, cancel_);

private:
    Ref<ITrackCancel> cancel_;
};

// Which block runs when. All of it happens on the caller's thread.
class Schedule final : public Object<Schedule, IRasterCommands> {
public:
    // The limit on runs grows with the size of the blocks: 256 by 256 cells allow 64 + 16 * 512 =
    // 8256 runs of a block in each stage.
    Schedule(BlockWork& work, const BlockGrid& grid)
        : work_(work),
          blocks_(static_cast<size_t>(grid.count())),
          mostRuns_(64 + 16 * (int64_t{grid.blockWidth} + grid.blockHeight)) {
        startStage();
    }

    HRESULT Next(IRasterCommand** command) override {
        return vexa::guarded([&]() -> HRESULT {
            while (queue_.empty()) {
                // A block that still runs may name others, so an empty queue doesn't end the stage
                // yet. The executor has to ask again after a result has come back.
                if (inFlight_ > 0) return E_COMMANDS_IN_FLIGHT;
                if (pass_ == Pass::save) return S_FALSE;
                // No block runs at this point, so nextStage may change what blocks share. The save
                // pass also starts with every block in the queue.
                if (!work_.nextStage()) pass_ = Pass::save;
                startStage();
            }
            const int32_t index = queue_.front();
            queue_.pop_front();
            Block& block = blocks_[static_cast<size_t>(index)];
            block.queued = false;
            block.running = true;
            ++inFlight_;
            if (++block.runs > mostRuns_)
                fail(E_FAIL, "The operation doesn't come to an end: its values grow round and round.");
            return give(command, make<BlockCommand>(BlockTask{&work_, index, pass_, block.runs == 1}));
        });
    }

    void done(const BlockTask& task) {
        --inFlight_;
        ++finished_;
        work_.effort.working += task.seconds;
        work_.effort.waiting += secondsSince(task.sent);
        Block& block = blocks_[static_cast<size_t>(task.block)];
        // This has to come before the calls of add. For a block that still counts as running, add
        // would only set `again`, and with nobody left to look at it the block would never be
        // queued.
        block.running = false;
        if (std::exchange(block.again, false)) add(task.block);
        for (const int32_t index : task.news) add(index);
    }

    // The first runs are most of the work; how often blocks run again, nobody knows.
    int64_t position() const {
        // The scale is twice the number of blocks. With 100 blocks, runs reach 98 at most, however
        // often they repeat, and saving goes from 100 to 200.
        const auto all = static_cast<int64_t>(blocks_.size());
        return pass_ == Pass::save ? all + std::min(finished_, all) : std::min(finished_, all * 98 / 100);
    }

private:
    struct Block {
        int64_t runs = 0;  // in this stage
        bool queued = false, running = false, again = false;
    };

    // Resets the state of every block, so it may only be called while none is in flight.
    void startStage() {
        finished_ = 0;
        for (size_t i = 0; i < blocks_.size(); ++i) {
            blocks_[i] = {};
            add(static_cast<int32_t>(i));
        }
    }
    void add(int32_t index) {
        Block& block = blocks_[static_cast<size_t>(index)];
        // A block is in the queue at most once and never runs on two workers at a time. If it is
        // named while it runs, it may have missed the news, so done queues it once more.
        if (block.running) block.again = true;
        else if (!std::exchange(block.queued, true)) queue_.push_back(index);
    }

    BlockWork& work_;
    std::vector<Block> blocks_;
    const int64_t mostRuns_;
    std::deque<int32_t> queue_;
    size_t inFlight_ = 0;
    int64_t finished_ = 0;
    Pass pass_ = Pass::run;
};

}  // namespace

void stopIfCancelled() {
    VARIANT_BOOL goOn = VARIANT_TRUE;
    // A call that fails stops the work just as a refusal does.
    if (asked && (asked->Continue(&goOn) != S_OK || !goOn)) fail(E_ABORT, "The operation was stopped.");
}

void runBlocks(BlockWork& work, const BlockGrid& grid, ICommandExecution* workers, ITrackCancel* cancel) {
    work.effort = {};
    work.prepare(grid);
    const Ref<Schedule> schedule = make<Schedule>(work, grid);
    RasterStatusHelper status(cancel);
    status.FireStart(2 * int64_t{grid.count()});
    Ref<IRasterCommandResults> results;
    try {
        check(workers->Execute(schedule.get(), cancel, results.out()));
        for (;;) {
            Ref<IUnknown> next;
            if (check(results->Next(next.out())) != S_OK) break;
            const auto result = next.query<IRasterCommandResult>();
            Ref<IRasterCommand> command;
            int32_t code = S_OK;
            check(result->get_Status(&code));
            // A failed block ends the whole run here, before its task gets to the schedule.
            check(code);
            check(result->get_Command(command.out()));
            // The cast holds because Schedule makes no other kind of command.
            schedule->done(static_cast<BlockCommand*>(command.get())->task);
            status.FirePosition(schedule->position());
        }
    } catch (...) {
        // Commands hold a plain pointer to the work, which the caller may abandon or destroy once
        // the exception arrives. So no worker may be left when it is thrown on.
        workers->Cancel();  // waits for those who still work on these blocks
        throw;
    }
    // Reached only when every block has been saved.
    work.finish();
}

void runBlocks(BlockWork& work, const BlockGrid& grid, int32_t threads, ITrackCancel* cancel) {
    const auto executor = create<ICommandExecutor>(classes::CommandExecutor);
    check(executor->put_InstanceCount(std::max(1, threads)));
    runBlocks(work, grid, executor.get(), cancel);
}

}  // namespace vexa
