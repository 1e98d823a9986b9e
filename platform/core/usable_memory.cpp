#include "platform/core/usable_memory.h"

#include "platform/core/control_groups.h"

#include <algorithm>
#include <condition_variable>
#include <fstream>
#include <mutex>
#include <string>

#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

namespace vexa {
namespace {

// Reads the number behind a word in a system file; 0 when there is none.
int64_t numberAfter(const std::string& path, std::string_view name) {
    std::ifstream file(path);
    for (std::string word; file >> word;)
        if (int64_t number = 0; word == name && file >> number) return number;
    return 0;
}

// Calls work(limit, used) for each memory limit that this process shares with others. The system's file cache counts as
// free.
template<class Work> void forEachSharedLimit(Work&& work) {
    const int64_t page = sysconf(_SC_PAGESIZE), all = int64_t{sysconf(_SC_PHYS_PAGES)} * page,
                  available = numberAfter("/proc/meminfo", "MemAvailable:") * 1024;
    work(all, available > 0 ? all - available : 0);
    forEachControlGroup("memory", [&](const std::string& folder, bool isOld) {
        int64_t least = INT64_MAX;
        // Beyond "high", the system slows a process down until it hardly moves. A file holds a word if there is no limit.
        for (const char* file : {"/memory.limit_in_bytes", "/memory.max", "/memory.high"})
            if (int64_t limit = 0; std::ifstream(folder + file) >> limit) least = std::min(least, limit);
        if (least == INT64_MAX) return;
        int64_t used = 0;
        std::ifstream(folder + (isOld ? "/memory.usage_in_bytes" : "/memory.current")) >> used;
        for (const char* files : {"inactive_file", "active_file"})
            used -= numberAfter(folder + "/memory.stat", (isOld ? "total_" : "") + std::string(files));
        work(least, used);
    });
}

template<class Work> void forEachLimit(Work&& work) {
    forEachSharedLimit(work);
    rlimit processLimit{};
    if (getrlimit(RLIMIT_AS, &processLimit) == 0 && processLimit.rlim_cur != RLIM_INFINITY) {
        int64_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        work(static_cast<int64_t>(processLimit.rlim_cur), pages * sysconf(_SC_PAGESIZE));
    }
}

struct Jobs {
    std::mutex mutex;
    std::condition_variable jobEnded;
    int count = 0;
    int64_t freeAtStart = 0, shareBytes = 0,
            turnBytes = 0;  // free at the start of the first job; used by shares; used by turns

    void begin() {
        if (count++ == 0) freeAtStart = freeMemory();
    }
    int64_t bytesLeft() const {
        const int64_t now = freeMemory();
        return std::max<int64_t>(count == 0 ? now / 2 : std::min(now, freeAtStart / 2 - shareBytes), 0);
    }
};
Jobs& jobs = *new Jobs;

}  // namespace

int64_t usableMemory() {
    int64_t most = INT64_MAX;
    forEachLimit([&](int64_t limit, int64_t) { most = std::min(most, limit); });
    return most;
}

int64_t freeMemory() {
    int64_t most = INT64_MAX;
    forEachLimit([&](int64_t limit, int64_t used) { most = std::min(most, limit - used); });
    return std::max<int64_t>(most, 0);
}

int64_t sharedFreeMemory() {
    int64_t most = INT64_MAX;
    forEachSharedLimit([&](int64_t limit, int64_t used) { most = std::min(most, limit - used); });
    return std::max<int64_t>(most, 0);
}

MemoryShare::MemoryShare(int64_t wanted, bool leavesHalf) {
    const std::lock_guard lock(jobs.mutex);
    bytes_ = std::min(wanted, jobs.bytesLeft() / (leavesHalf ? 2 : 1));
    jobs.begin();
    jobs.shareBytes += bytes_;
}
MemoryShare::~MemoryShare() {
    const std::lock_guard lock(jobs.mutex);
    jobs.shareBytes -= bytes_;
    --jobs.count;
}
int64_t MemoryShare::nextSize() {
    const std::lock_guard lock(jobs.mutex);
    return jobs.bytesLeft() / 2;
}

MemoryTurn::MemoryTurn(int64_t bytes) : bytes_(bytes) {
    std::unique_lock lock(jobs.mutex);
    jobs.begin();
    jobs.jobEnded.wait(lock, [&] { return jobs.turnBytes == 0 || jobs.turnBytes + bytes_ <= jobs.freeAtStart / 4; });
    jobs.turnBytes += bytes_;
}
MemoryTurn::~MemoryTurn() {
    int64_t freeAtStart;
    {
        const std::lock_guard lock(jobs.mutex);
        jobs.turnBytes -= bytes_;
        --jobs.count;
        freeAtStart = jobs.freeAtStart;
    }
    jobs.jobEnded.notify_all();
    // The allocator keeps freed memory for each thread, which adds up over many threads. If little memory is left, the
    // system gets it back.
    if (bytes_ > 0 && freeMemory() < freeAtStart / 4) ::malloc_trim(0);
}

}  // namespace vexa
