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
        const uint64_t own = asked_++;
        next_.wait(lock, [&] { return depth_ == 0 && own == served_; });
        owner_ = std::this_thread::get_id();
        depth_ = 1;
    }
    void unlock() {
        const std::lock_guard lock(mutex_);
        if (--depth_ > 0) return;
        ++served_;
        next_.notify_all();
    }

private:
    std::mutex mutex_;
    std::condition_variable next_;
    std::thread::id owner_;
    int depth_ = 0;
    uint64_t asked_ = 0, served_ = 0;
};

}  // namespace vexa
