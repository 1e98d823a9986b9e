// The executor that hosts and operations use. It passes a generator's commands to the workers and hands over their
// results, both on the caller's thread.
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/commands/repeatable.h"
#include "platform/commands/worker_pool.h"
#include "platform/core/pack.h"
#include "platform/core/progress.h"
#include "platform/core/record.h"

#include <unistd.h>

namespace vexa {
namespace {

using namespace std::chrono_literals;
constexpr auto pause = 50ms;  // between two checks for cancellation

// The stored form that a worker makes its copy from; null for a command that can't be stored.
Ref<IBlobStream> storedForm(IRasterCommand* command) {
    if (!queryAs<IPersistStream>(command)) return nullptr;
    const Ref<IBlobStream> storedCommand = newMemoryStream();
    try {
        SaveObject(command, storedCommand.get());
    } catch (const Failure&) {
        return nullptr;
    }
    return storedCommand;
}

class CommandResults final : public Object<CommandResults, IRasterCommandResults3> {
public:
    CommandResults(std::shared_ptr<WorkerPool> pool, IRasterCommands* commands, ITrackCancel* cancel)
        : pool_(std::move(pool)), commands_(commands), status_(cancel) {}
    ~CommandResults() override {
        *self = nullptr;
        pool_->end(run_);
    }

    // Lets the executor find this run without a reference that would keep it alive. Generators often hold their
    // executor, so such references would form a cycle.
    const std::shared_ptr<CommandResults*> self = std::make_shared<CommandResults*>(this);

    HRESULT Next(IUnknown** result) override {
        return guarded(result, [&] { return nextResult(-1ms, result); });
    }
    HRESULT Reserved() override { return E_NOTIMPL; }
    HRESULT NextResult(int32_t wait, IRasterCommandResult** result) override {
        return guarded(result, [&] { return nextResult(std::chrono::milliseconds(std::max(wait, 0)), result); });
    }

    HRESULT wait(std::chrono::milliseconds time) {
        if (isCollecting_) {  // the generator waits until all commands that it gave are done
            if (openCount_ == 0) return S_FALSE;
            send();
            if (finishedJobs_.empty()) finishedJobs_ = pool_->take(run_, time);
            return S_OK;
        }
        // Results finished before the cancellation can still be taken.
        if (run_.isCancelled) return openCount_ == 0 ? S_FALSE : S_OK;
        const HRESULT answer = await(time);
        return answer == E_PENDING ? S_OK : answer;
    }
    Ref<IArray> takeAll() {
        const auto results = create<IArray>(classes::Array);
        // Asks the generator for commands before the results are handed over. Its next command may depend on what the
        // caller does with these results.
        if (!isCollecting_ && !run_.isCancelled) pull();
        for (;;) {
            if (finishedJobs_.empty()) finishedJobs_ = pool_->take(run_, 0ms);
            if (finishedJobs_.empty()) return results;
            check(results->Add(takeResult().get()));
        }
    }
    void cancel() {
        pool_->end(run_);
        commands_ = nullptr;
        newJobs_.clear();
        openCount_ = finishedJobs_.size() + run_.finishedJobs.size();
    }

    // Gives the workers enough commands to keep them busy, but not more: results that wait to be taken may hold large
    // blocks of pixels.
    void pull() {
        const size_t most = pool_->size() * (quick_ ? 64 : 2);
        if (quick_ && openCount_ > most / 2) return;
        isCollecting_ = true;
        try {
            collect(most);
        } catch (...) {
            isCollecting_ = false;
            send();
            throw;
        }
        isCollecting_ = false;
        send();
    }

private:
    void collect(size_t most) {
        while (commands_ && openCount_ < most) {
            Ref<IRasterCommand> command;
            const HRESULT answer = commands_->Next(command.out());
            if (answer == E_COMMANDS_IN_FLIGHT) return;
            if (answer != S_OK || !command) commands_ = nullptr;
            check(answer);
            if (!commands_) return;
            auto job = std::make_unique<CommandJob>();
            Bstr name;
            check(command->get_Name(name.out()));
            job->everywhere = name.str() == "NoOp" || name.str() == "Finish";
            job->storedCommand = storedForm(command.get());
            job->staysHere =
                !pool_->hasDistantWorkers() || job->everywhere || !job->storedCommand || !isRepeatable(command.get());
            job->command = std::move(command);
            newJobs_.push_back(std::move(job));
            ++openCount_;
        }
    }

    // Waits for a result. A negative `wait` has no time limit.
    HRESULT await(std::chrono::milliseconds wait) {
        const auto start = std::chrono::steady_clock::now();
        for (;;) {
            if (run_.isCancelled || pool_->isStopped()) fail(E_ABORT, "The operation was cancelled.");
            pull();
            if (openCount_ == 0 && !commands_) return S_FALSE;
            if (openCount_ == 0 && wait < 0ms)
                return E_COMMANDS_IN_FLIGHT;  // would wait for ever for results that the caller already has
            const auto waitedTime =
                std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
            const auto left = wait < 0ms ? pause : std::clamp<std::chrono::milliseconds>(wait - waitedTime, 0ms, pause);
            if (finishedJobs_.empty()) finishedJobs_ = pool_->take(run_, left);
            if (std::chrono::steady_clock::now() - cancelCheckTime_ >= pause) {
                cancelCheckTime_ = std::chrono::steady_clock::now();
                if (status_.IsCancelled()) {
                    cancel();
                    continue;
                }
            }
            if (!finishedJobs_.empty()) return S_OK;
            if (wait >= 0ms && waitedTime >= wait) return E_PENDING;
        }
    }
    template<class Out> HRESULT nextResult(std::chrono::milliseconds wait, Out** result) {
        const HRESULT answer = await(wait);
        return answer == S_OK ? give(result, takeResult()) : answer;
    }

    void send() {
        if (!newJobs_.empty()) pool_->give(run_, std::exchange(newJobs_, {}));
    }

    Ref<IRasterCommandResult> takeResult() {
        const std::unique_ptr<CommandJob> taken = std::move(finishedJobs_.front());
        const CommandAnswer& answer = taken->answer;
        finishedJobs_.pop_front();
        --openCount_;
        quick_ = answer.isQuick();
        const auto result = create<IRasterCommandResult>(classes::RasterCommandResult);
        // The error text of a failed command travels with the result, and is also set on the thread that checks the
        // status.
        const bool told = failed(answer.status) && answer.value.empty();
        check(result->Init(taken->command.get(), told ? packError(answer.status, answer.error) : answer.value,
                           answer.status));
        setErrorText(answer.status, answer.error);
        return result;
    }

    const std::shared_ptr<WorkerPool> pool_;
    CommandRun run_;
    Ref<IRasterCommands> commands_;  // null when the generator has no more commands
    RasterStatusHelper status_;
    std::chrono::steady_clock::time_point cancelCheckTime_{};
    CommandJobs newJobs_, finishedJobs_;  // not yet given to the pool; finished
    size_t openCount_ = 0;                // commands whose results haven't been handed over
    // Whether commands take almost no time; whether the generator is being called.
    bool quick_ = false, isCollecting_ = false;
};

class CommandExecutor final : public Object<CommandExecutor, ICommandExecutor, IDistantWorkers> {
public:
    static constexpr Guid clsid = classes::CommandExecutor;
    static constexpr auto className = "CommandExecutor";

    HRESULT Execute(IRasterCommands* commands, ITrackCancel* cancel, IRasterCommandResults** results) override {
        if (!results) return E_POINTER;
        *results = nullptr;
        if (!commands) return E_INVALIDARG;
        return guarded([&] {
            const Ref<CommandResults> run = make<CommandResults>(currentPool(), commands, cancel);
            run_ = run->self;
            run->pull();
            return give(results, run);
        });
    }
    HRESULT Wait(int32_t milliseconds) override {
        return guarded(
            [&] { return *run_ ? (*run_)->wait(std::chrono::milliseconds(std::max(milliseconds, 0))) : S_FALSE; });
    }
    HRESULT TakeResults(IArray** results) override {
        return guarded(results,
                       [&] { return give(results, *run_ ? (*run_)->takeAll() : create<IArray>(classes::Array)); });
    }
    HRESULT Cancel() override {
        return guarded([&] {
            if (*run_) (*run_)->cancel();
        });
    }

    HRESULT Recycle(HRESULT) override {
        return guarded([&] {
            forgetPoolOfParent();
            if (pool_) pool_->renew();
        });
    }
    HRESULT put_Option(int32_t option) override { return option_ = option, S_OK; }
    HRESULT put_InstanceCount(int32_t count) override { return count_ = count, S_OK; }
    HRESULT Stop() override {
        return guarded([&] {
            if (*run_) (*run_)->cancel();
            forgetPoolOfParent();
            if (pool_) pool_->stop();
            pool_ = nullptr;
        });
    }
    HRESULT putref_Options(IUnknown* options) override { return options_ = Ref(options), S_OK; }

    HRESULT Close() override {
        options_ = nullptr;
        return Stop();
    }
    HRESULT get_Options(IUnknown** options) override { return give(options, options_); }
    PROPERTY(BSTR, WorkerType, type_);
    HRESULT get_Option(int32_t* option) override { return give(option, option_); }
    HRESULT get_InstanceCount(int32_t* count) override { return give(count, count_.load()); }
    HRESULT get_Running(VARIANT_BOOL* running) override { return give(running, pool_ && !pool_->isStopped()); }
    HRESULT get_WorkerCount(int32_t* count) override {
        int32_t distantCount = 0;
        if (const auto distant = distantWorkers())
            if (const HRESULT code = distant->get_Count(&distantCount); failed(code)) return code;
        return give(count, static_cast<int32_t>(WorkerPool::workersFor(count_)) + distantCount);
    }

    // For commands of other machines.
    HRESULT get_Count(int32_t* count) override { return get_WorkerCount(count); }
    HRESULT Run(IBlobStream* command, ITrackCancel* cancel, IBlobStream** answer) override {
        if (!command) return E_INVALIDARG;
        return guarded(answer, [&] {
            const std::shared_ptr<WorkerPool> pool = currentPool();
            CommandRun run;
            CommandJobs jobs;
            jobs.push_back(std::make_unique<CommandJob>());
            jobs.front()->storedCommand = Ref(command);
            jobs.front()->staysHere = true;
            pool->give(run, std::exchange(jobs, {}));
            while (jobs.empty()) {
                VARIANT_BOOL goOn = VARIANT_TRUE;
                if (cancel) cancel->Continue(&goOn);
                if (!goOn || pool->isStopped()) {
                    pool->end(run);
                    fail(E_ABORT, "The command was cancelled.");
                }
                jobs = pool->take(run, pause);
            }
            return give(answer, storedAnswer(jobs.front()->answer));
        });
    }

private:
    // Commands of a worker use no distant ones: those are busy with its neighbours.
    Ref<IDistantWorkers> distantWorkers() const {
        return WorkerPool::isWorker() ? nullptr : options_.query<IDistantWorkers>();
    }
    std::shared_ptr<WorkerPool> currentPool() {
        const size_t wanted = WorkerPool::workersFor(count_);
        const Ref<IDistantWorkers> distant = distantWorkers();
        const std::lock_guard lock(mutex_);
        forgetPoolOfParent();
        if (!pool_ || pool_->isStopped() || !pool_->isFor(wanted, distant)) pool_ = newPool(wanted, distant);
        return pool_;
    }
    // A forked child process has none of the threads, so it must not wait for them.
    std::shared_ptr<WorkerPool> newPool(size_t workers, const Ref<IDistantWorkers>& distant) {
        owner_ = ::getpid();
        return {new WorkerPool(workers, distant), [owner = owner_](WorkerPool* pool) {
                    if (owner == ::getpid()) delete pool;
                }};
    }
    void forgetPoolOfParent() {
        if (owner_ != ::getpid()) pool_ = nullptr;
    }

    std::mutex mutex_;  // for threads that run commands of other machines
    std::shared_ptr<WorkerPool> pool_;
    pid_t owner_ = 0;
    // The last run, if it still exists.
    std::shared_ptr<CommandResults*> run_ = std::make_shared<CommandResults*>(nullptr);
    Ref<IUnknown> options_;
    std::string type_ = "LocalWorker";
    std::atomic<int32_t> count_ = 0;  // may change while other threads run commands of other machines
    int32_t option_ = 0;
};
REGISTER_CLASS(CommandExecutor);

}  // namespace
}  // namespace vexa
