// A lock that threads get in the order in which they ask for it (a ticket lock), so that a thread that locks in a loop
// doesn't starve the others. It is recursive.
#pragma once

#include <atomic>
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

// A mutex whose try_lock fails if the same thread holds it already. With std::mutex, that would be undefined behaviour.
class OwnedMutex {
public:
    void lock() { mutex_.lock(), owner_ = std::this_thread::get_id(); }
    bool try_lock() {
        if (owner_ == std::this_thread::get_id() || !mutex_.try_lock()) return false;
        return owner_ = std::this_thread::get_id(), true;
    }
    void unlock() { owner_ = std::thread::id(), mutex_.unlock(); }

private:
    std::mutex mutex_;
    std::atomic<std::thread::id> owner_;
};

}  // namespace vexa
