// A lock that threads get in the order in which they ask for it (a ticket lock), so that a thread that locks in a loop
// doesn't starve the others. It is recursive.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

namespace vexa {

class Turns {
public:
    void lock() {
        std::unique_lock lock(mutex_);
        if (depth_ > 0 && owner_ == std::this_thread::get_id()) {
            ++depth_;
            return;
        }
        const uint64_t own = requestedCount_++;
        nextTurn_.wait(lock, [&] { return depth_ == 0 && own == servedCount_; });
        owner_ = std::this_thread::get_id();
        depth_ = 1;
    }
    void unlock() {
        const std::lock_guard lock(mutex_);
        if (--depth_ > 0) return;
        ++servedCount_;
        nextTurn_.notify_all();
    }

private:
    std::mutex mutex_;
    std::condition_variable nextTurn_;
    std::thread::id owner_;
    int depth_ = 0;
    uint64_t requestedCount_ = 0, servedCount_ = 0;
};

}  // namespace vexa
