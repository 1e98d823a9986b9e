#include "platform/commands/worker_pool.h"

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/module.h"
#include "platform/com/object.h"
#include "platform/core/pack.h"
#include "platform/core/record.h"
#include "platform/core/usable_cores.h"

#include <vexa/events.h>

#include <algorithm>
#include <system_error>

namespace vexa {
namespace {

// Number of workers in the pool to which this thread belongs; 0 for a thread of none.
thread_local size_t neighbours = 0;

// Tells commands on a worker's thread, and distant workers, that their run was cancelled. Commands ask through the cancel
// object that they hold, or through the thread's status object.
class WorkerCancel final : public Object<WorkerCancel, ITrackCancel, IRasterStatusEvent2> {
public:
    HRESULT Cancel() override { return E_NOTIMPL; }  // only the caller can cancel a run
    HRESULT Reset() override { return E_NOTIMPL; }
    HRESULT Continue(VARIANT_BOOL* goOn) override {
        return give(goOn, !(run && run->isCancelled.load(std::memory_order_relaxed)));
    }
    HRESULT Title(BSTR) override { return S_OK; }
    HRESULT Message(BSTR) override { return S_OK; }

    const CommandRun* run = nullptr;
};

// The objects that a worker's thread reuses from command to command.
class CommandThread {
public:
    CommandThread() {
        // The status class belongs to the raster library. Without that library no command asks for it.
        const Ref<IClassFactory> factory = loadedClass(classes::RasterStatus);
        if (factory)
            factory->CreateInstance(nullptr, IConnectionPointContainer::iid, reinterpret_cast<void**>(status_.out()));
        if (status_) check(status_->FindConnectionPoint(IRasterStatusEvent2::iid, point_.out()));
        if (point_) check(point_->Advise(static_cast<IRasterStatusEvent2*>(cancel_.get()), &cookie_));
    }
    ~CommandThread() {
        if (point_) point_->Unadvise(cookie_);
    }

    Variant run(const CommandJob& job, const CommandRun& run) {
        cancel_->run = &run;
        const Ref<IRasterCommand> command =
            job.storedCommand ? LoadObject<IRasterCommand>(newBlobStream(bytesIn(*job.storedCommand)).get())
                              : job.command;

        Variant value;
        VARIANT_BOOL runsItself = VARIANT_FALSE;
        const Ref<IRasterCommand2> able = command.query<IRasterCommand2>();
        if (able) check(able->get_CanExecute(&runsItself));
        if (runsItself) {
            if (const auto asking = command.query<IRasterCommand3>())
                check(asking->putref_TrackCancel(static_cast<ITrackCancel*>(cancel_.get())));
            status = check(able->Execute(value.out()));
        } else {
            Bstr name;
            Variant argument;
            check(command->get_Name(name.out()));
            check(command->get_Argument(argument.out()));
            if (!commander_) commander_ = create<IRasterCommander>(classes::RasterCommander);
            status = check(commander_->Execute(name, argument, value.out()));
        }
        return value;
    }

    HRESULT status = S_OK;

private:
    const Ref<WorkerCancel> cancel_ = make<WorkerCancel>();
    Ref<IConnectionPointContainer> status_;
    Ref<IConnectionPoint> point_;
    uint32_t cookie_ = 0;
    Ref<IRasterCommander> commander_;
};

}  // namespace

size_t WorkerPool::workersFor(int wanted) {
    const size_t share = std::max<size_t>(1, usableCores() / std::max<size_t>(1, neighbours));
    if (wanted < 1) return share;
    return neighbours > 1 ? std::min(share, static_cast<size_t>(wanted)) : static_cast<size_t>(wanted);
}

bool WorkerPool::isWorker() { return neighbours > 0; }

WorkerPool::WorkerPool(size_t workers, Ref<IDistantWorkers> distant)
    : workers_(std::max<size_t>(1, workers)), distant_(std::move(distant)), busy_(distant_.query<IBusyWorkers>()) {
    try {
        {
            const std::lock_guard lock(mutex_);  // workers begin when all of them are counted
            for (; count_ < workers_.size(); ++count_) start(count_);
        }
        countDistant();
    } catch (const std::system_error&) {  // the process may have reached its limit of threads
        if (count_ == 0) throw;
    } catch (...) {
        stop();
        throw;
    }
}

void WorkerPool::start(size_t which) {
    workers_[which].thread = std::thread(&WorkerPool::work, this, which, generation_);
    workers_[which].left = false;
}

void WorkerPool::give(CommandRun& run, CommandJobs jobs) {
    countDistant();
    const size_t count = jobs.size();
    bool everywhere = false;
    {
        const std::lock_guard lock(mutex_);
        for (auto& job : jobs) {
            job->run = &run;
            if (job->everywhere) {
                job->begunBy.resize(count_);
                everywhere = true;
            }
            queue_.push_back(std::move(job));
        }
        replaceLeavers();
    }
    if (everywhere || count >= count_) work_.notify_all();
    else
        for (size_t i = 0; i < count; ++i) work_.notify_one();
    if (distant_) distantWork_.notify_all();
}

CommandJobs WorkerPool::take(CommandRun& run, std::chrono::milliseconds wait) {
    countDistant();
    std::unique_lock lock(mutex_);
    replaceLeavers();
    ++waitingCount_;
    const bool isAny = jobDone_.wait_for(lock, wait, [&] { return !run.finishedJobs.empty(); });
    --waitingCount_;
    const bool wasQuick = run.isQuick;
    if (isAny) run.isQuick = run.finishedJobs.back()->answer.isQuick();
    else if (wait.count() > 0) run.isQuick = false;
    if (wasQuick && !run.isQuick) distantWork_.notify_all();
    if (isAny) return std::exchange(run.finishedJobs, {});
    const size_t idleCount = std::min(idleCount_, farAwayCount_);
    lock.unlock();
    if (busy_ && idleCount > 0) check(busy_->GiveBack(static_cast<int32_t>(idleCount)));
    return {};
}

void WorkerPool::end(CommandRun& run) {
    run.isCancelled = true;
    std::list<std::unique_ptr<CommandJob>> droppedJobs;  // destroyed after the lock is released
    std::unique_lock lock(mutex_);
    ++waitingCount_;
    jobDone_.wait(lock, [&] {
        // A job for all workers stays in the queue while any of them works on it.
        for (auto job = queue_.begin(); job != queue_.end();) {
            const auto next = std::next(job);
            if ((*job)->run == &run && (run.working == 0 || !(*job)->everywhere))
                droppedJobs.splice(droppedJobs.end(), queue_, job);
            job = next;
        }
        return run.working == 0;
    });
    --waitingCount_;
}

void WorkerPool::renew() {
    const std::lock_guard lock(mutex_);
    ++generation_;
    work_.notify_all();
}

// Joins and restarts threads that have ended to be renewed. A thread can't do this for itself, so it happens on the
// caller's thread.
void WorkerPool::replaceLeavers() {
    for (size_t i = 0; i < count_ && !stopping_; ++i)
        if (workers_[i].left) {
            if (workers_[i].thread.joinable()) workers_[i].thread.join();  // the thread doesn't need the lock any more
            start(i);
        }
}

void WorkerPool::stop() {
    {
        const std::lock_guard lock(mutex_);
        stopping_ = true;
    }
    work_.notify_all();
    distantWork_.notify_all();
    for (Worker& worker : workers_)
        if (worker.thread.joinable()) worker.thread.join();
    for (std::thread& thread : distantThreads_)
        if (thread.joinable()) thread.join();
}

bool WorkerPool::isStopped() {
    const std::lock_guard lock(mutex_);
    return stopping_;
}

CommandJob* WorkerPool::begin(size_t workerIndex, unsigned generation, std::unique_ptr<CommandJob>& ownedJob) {
    std::unique_lock lock(mutex_);
    neighbours = count_;
    CommandJob* begunJob = nullptr;
    ++idleCount_;
    work_.wait(lock, [&] {
        if (stopping_ || generation != generation_) return true;
        for (auto job = queue_.begin(); job != queue_.end(); ++job) {
            if ((*job)->run->isCancelled) continue;
            if (!(*job)->everywhere) {
                ownedJob = std::move(*job);
                queue_.erase(job);
                begunJob = ownedJob.get();
            } else if (!(*job)->begunBy[workerIndex]) {
                (*job)->begunBy[workerIndex] = true;
                begunJob = job->get();
            }
            if (begunJob) return true;
        }
        return false;
    });
    --idleCount_;
    if (begunJob) ++begunJob->run->working;
    else {
        workers_[workerIndex].left = !stopping_;
        jobDone_.notify_all();
    }
    return begunJob;
}

void WorkerPool::work(size_t which, unsigned generation) {
    const LiveThread alive;
    std::unique_ptr<CommandThread> thread;
    std::unique_ptr<CommandJob> ownedJob;
    while (CommandJob* job = begin(which, generation, ownedJob)) {
        CommandRun& run = *job->run;
        CommandAnswer answer;
        const auto start = std::chrono::steady_clock::now();
        try {
            if (!thread) thread = std::make_unique<CommandThread>();
            answer.value = thread->run(*job, run);
            answer.status = thread->status;
        } catch (const Failure& failure) {
            answer.status = failure.code();
            answer.error = failure.text();
        } catch (const std::bad_alloc&) {
            answer.status = E_OUTOFMEMORY;
        } catch (const std::exception& other) {
            answer.status = E_FAIL;
            answer.error = other.what();
        } catch (...) {
            answer.status = E_FAIL;
        }
        answer.took = std::chrono::steady_clock::now() - start;

        const std::lock_guard lock(mutex_);
        --run.working;
        // For a job that ran on all workers, the first failure is reported; among successes, S_OK wins over S_FALSE.
        if (job->endedCount == 0 || (!failed(job->answer.status) && (failed(answer.status) || answer.status == S_OK)))
            job->answer = std::move(answer);
        if (++job->endedCount == count_ && job->everywhere) {
            const auto place =
                std::find_if(queue_.begin(), queue_.end(), [&](const auto& at) { return at.get() == job; });
            ownedJob = std::move(*place);
            queue_.erase(place);
        }
        if (ownedJob) run.finishedJobs.push_back(std::move(ownedJob));
        if (waitingCount_ > 0) jobDone_.notify_all();
    }
}

// Called on the threads of callers, which do so again and again while they wait for results.
void WorkerPool::countDistant() {
    if (!distant_) return;
    int32_t count = 0;
    check(distant_->get_Count(&count));
    const auto now = static_cast<size_t>(std::max(count, 0));
    const std::lock_guard lock(mutex_);
    if (now == distantCount_ || stopping_) return;
    distantCount_ = now;
    try {
        while (distantThreads_.size() < now)
            distantThreads_.emplace_back(&WorkerPool::workFarAway, this, distantThreads_.size());
    } catch (const std::system_error&) {  // the process may have reached its limit of threads
        distantCount_ = distantThreads_.size();
    }
    distantWork_.notify_all();
}

std::unique_ptr<CommandJob> WorkerPool::beginFarAway(size_t which) {
    std::unique_lock lock(mutex_);
    std::unique_ptr<CommandJob> begunJob;
    distantWork_.wait(lock, [&] {
        if (stopping_) return true;
        if (which >= distantCount_) return false;
        const auto job = std::ranges::find_if(queue_, [](const auto& one) {
            return !one->staysHere && !one->run->staysHere && !one->run->isQuick && !one->run->isCancelled;
        });
        if (job == queue_.end()) return false;
        begunJob = std::move(*job);
        queue_.erase(job);
        return true;
    });
    if (begunJob) {
        ++begunJob->run->working;
        ++farAwayCount_;
    }
    return begunJob;
}

void WorkerPool::workFarAway(size_t which) {
    const LiveThread alive;
    const Ref<WorkerCancel> cancel = make<WorkerCancel>();
    while (std::unique_ptr<CommandJob> job = beginFarAway(which)) {
        CommandRun& run = *job->run;
        cancel->run = &run;
        try {
            Ref<IBlobStream> answer;
            check(distant_->Run(job->storedCommand.get(), cancel.get(), answer.out()));
            if (!answer) fail(E_UNEXPECTED, "There is no answer.");
            job->answer = answerIn(*answer);
            // The other machine may lack a file, a program or memory.
            job->staysHere = failed(job->answer.status);
        } catch (const std::exception&) {
            job->staysHere = true;  // whatever went wrong: here the command succeeds, or fails with the right reason
        }

        const std::lock_guard lock(mutex_);
        --run.working;
        --farAwayCount_;
        if (job->answer.status == unstorable) run.staysHere = true;
        if (job->staysHere) {
            queue_.push_front(std::move(job));
            work_.notify_one();
        } else run.finishedJobs.push_back(std::move(job));
        if (waitingCount_ > 0) jobDone_.notify_all();
    }
}

}  // namespace vexa
