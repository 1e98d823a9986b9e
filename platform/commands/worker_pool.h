// Threads that run commands. Each has objects of its own, as nothing here is shared between threads: the command is
// made anew from its stored form, runs with the thread's commander, and what it answers goes back whole.
//
// A pool serves several runs, one after the other or at once. A run belongs to the thread that gives the commands and
// takes the results; it must end (`end`) before it goes.
#pragma once

#include <vexa/commands.h>
#include <vexa/persist.h>

#include "platform/com/variant.h"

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
    Ref<IRasterCommand> command;  // the caller's; no worker touches it, unless it can't be stored
    Ref<IBlobStream> stored;      // what crosses to the worker; only read there
    bool everywhere = false;      // runs on every worker

    Variant value;
    HRESULT status = S_OK;
    std::string error;
    std::chrono::steady_clock::duration took{};

    CommandRun* run = nullptr;
    std::vector<bool> begunBy;  // of one that runs everywhere
    size_t ended = 0;
};

using CommandJobs = std::deque<std::unique_ptr<CommandJob>>;

struct CommandRun {
    CommandJobs done;    // not yet taken
    size_t working = 0;  // workers at its commands
    std::atomic<bool> cancelled = false;
};

class WorkerPool {
public:
    explicit WorkerPool(size_t workers);
    ~WorkerPool() { stop(); }
    WorkerPool(const WorkerPool&) = delete;
    WorkerPool& operator=(const WorkerPool&) = delete;

    size_t size() const { return count_; }  // fewer than wanted where the process may have no more threads
    size_t wanted() const { return workers_.size(); }
    // Many at once, both ways: to wake a thread takes longer than a small command does.
    void give(CommandRun& run, CommandJobs jobs);
    CommandJobs take(CommandRun& run,
                     std::chrono::milliseconds wait);  // all that are done; none when there are none in time
    void end(CommandRun& run);  // drops what hasn't begun, tells what has to stop, and waits for it
    void renew();               // each worker makes room for a new one after its command
    void stop();                // ends all workers; what they haven't begun stays undone
    bool stopped();

    // How many workers a pool gets that is started on the calling thread; below 1 they are as many as processors. Those
    // that a worker starts in its turn share the processors with its neighbours.
    static size_t workersFor(int wanted);

private:
    struct Worker {
        std::thread thread;
        unsigned generation = 0;
        bool left = false;  // its thread has ended to be renewed
    };
    void start(size_t which);
    void work(size_t which, unsigned generation);
    CommandJob* begin(size_t which, unsigned generation, std::unique_ptr<CommandJob>& owned);
    void replaceLeavers();

    size_t count_ = 0;
    std::mutex mutex_;
    std::condition_variable work_, done_;
    size_t waiting_ = 0;  // for what is done
    std::list<std::unique_ptr<CommandJob>> queue_;
    std::vector<Worker> workers_;
    unsigned generation_ = 0;
    bool stopping_ = false;
};

}  // namespace vexa
