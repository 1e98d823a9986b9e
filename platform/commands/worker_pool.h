// Threads that run commands. Threads share no objects: a worker creates its own copy of the command from the stored
// form, runs it with its own commander and returns the result.
//
// A pool serves several runs, one after the other or in parallel. A run belongs to the thread that gives its commands
// and takes its results; call `end` before it is destroyed.
//
// With distant workers, further threads stand for them: each sends one command away at a time, and waits for its answer.
// Their number follows that of the distant workers. A command that is lost or fails there is done here. So is one that
// hasn't begun there when workers here have nothing else to do.
#pragma once

#include <vexa/distant_workers.h>

#include "platform/commands/command_answer.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace vexa {

struct CommandRun;

struct CommandJob {
    Ref<IRasterCommand> command;     // the caller's object; workers only use it when it can't be stored
    Ref<IBlobStream> storedCommand;  // the stored form for the workers, which only read it
    bool everywhere = false;         // runs on every worker of this process
    bool staysHere = false;          // isn't for distant workers

    CommandAnswer answer;

    CommandRun* run = nullptr;
    std::vector<bool> begunBy;  // for a job on all workers: which of them have begun it
    size_t endedCount = 0;
};

using CommandJobs = std::deque<std::unique_ptr<CommandJob>>;

struct CommandRun {
    CommandJobs finishedJobs;  // results that haven't been taken
    size_t working = 0;        // number of workers busy with its commands
    std::atomic<bool> isCancelled = false;
    bool staysHere = false;  // its results can't be stored
    bool isQuick = false;    // its commands take less time than sending them away, until one lets the caller wait
};

class WorkerPool {
public:
    explicit WorkerPool(size_t workers, Ref<IDistantWorkers> distant = {});
    ~WorkerPool() { stop(); }
    WorkerPool(const WorkerPool&) = delete;
    WorkerPool& operator=(const WorkerPool&) = delete;

    // With the distant workers. There may be fewer than wanted when the process can't start more threads.
    size_t size() const { return count_ + distantCount_; }
    bool hasDistantWorkers() const { return distant_ != nullptr; }
    bool isFor(size_t workers, const Ref<IDistantWorkers>& distant) const {
        return workers == workers_.size() && distant == distant_;
    }
    // Jobs are given and taken in batches, as waking a thread takes longer than a small command.
    void give(CommandRun& run, CommandJobs jobs);
    CommandJobs take(CommandRun& run,
                     std::chrono::milliseconds wait);  // all finished jobs; empty when none finishes in time
    void end(CommandRun& run);                         // drops waiting jobs, cancels running ones and waits for them
    void renew();                                      // replaces each worker by a new thread after its current command
    void stop();                                       // ends all workers; jobs that haven't begun aren't done
    bool isStopped();

    // The number of workers for a pool that is started on the calling thread. For `wanted` below 1 it is the number of
    // processors. Pools started by a worker share the processors with the worker's neighbours.
    static size_t workersFor(int wanted);
    static bool isWorker();  // whether the calling thread belongs to a pool

private:
    struct Worker {
        std::thread thread;
        unsigned generation = 0;
        bool left = false;  // the thread has ended and is to be replaced
    };
    void start(size_t which);
    void work(size_t which, unsigned generation);
    CommandJob* begin(size_t workerIndex, unsigned generation, std::unique_ptr<CommandJob>& ownedJob);
    void replaceLeavers();

    void countDistant();
    void workFarAway(size_t which);
    std::unique_ptr<CommandJob> beginFarAway(size_t which);

    size_t count_ = 0;
    std::mutex mutex_;
    std::condition_variable work_, distantWork_, jobDone_;
    size_t waitingCount_ = 0;  // threads that wait for results
    size_t idleCount_ = 0;     // workers of this process that wait for jobs
    std::list<std::unique_ptr<CommandJob>> queue_;
    std::vector<Worker> workers_;
    unsigned generation_ = 0;
    bool stopping_ = false;

    const Ref<IDistantWorkers> distant_;
    const Ref<IBusyWorkers> busy_;  // the same object, if commands may have to wait there
    std::atomic<size_t> distantCount_ = 0;
    size_t farAwayCount_ = 0;                  // jobs that were sent away
    std::vector<std::thread> distantThreads_;  // at least as many; those beyond the count wait
};

}  // namespace vexa
