// Threads that share the iterations of a loop, one loop after the other. Iterations mustn't depend on each other, so
// that the results are the same for any number of threads.
//
//     Crew crew(usableCores());
//     crew.forEach(images.size(), [&](size_t i) { sums[i] = sumOf(images[i]); });
#pragma once

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <exception>
#include <functional>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace vexa {

class Crew {
public:
    explicit Crew(size_t threads) {  // 0 or 1: the calling thread alone
        try {
            while (threads_.size() + 1 < threads) threads_.emplace_back([this] { serve(); });
        } catch (const std::system_error&) {}  // the process can't start any more threads
    }
    ~Crew() {
        {
            const std::lock_guard lock(mutex_);
            hasEnded_ = true;
        }
        hasWork_.notify_all();
        for (std::thread& thread : threads_) thread.join();
    }
    Crew(const Crew&) = delete;
    Crew& operator=(const Crew&) = delete;

    // Returns when all iterations are done, and raises the first failure.
    void forEach(size_t count, const std::function<void(size_t)>& work) {
        if (threads_.empty() || count < 2) {
            for (size_t i = 0; i < count; ++i) work(i);
            return;
        }
        {
            const std::lock_guard lock(mutex_);
            work_ = &work;
            count_ = count;
            nextIndex_ = 0;
            busy_ = threads_.size();
            ++loop_;
        }
        hasWork_.notify_all();
        takeParts();
        std::unique_lock lock(mutex_);
        isDone_.wait(lock, [&] { return busy_ == 0; });
        if (const std::exception_ptr failure = std::exchange(failure_, nullptr)) std::rethrow_exception(failure);
    }

    // For thousands of short iterations: a thread takes many of them at a time.
    void forEachInParts(size_t count, const auto& work) {
        constexpr size_t part = 128;
        forEach((count + part - 1) / part, [&](size_t i) {
            for (size_t k = i * part; k < std::min(count, (i + 1) * part); ++k) work(k);
        });
    }

private:
    void serve() {
        for (size_t seen = 0;;) {
            {
                std::unique_lock lock(mutex_);
                hasWork_.wait(lock, [&] { return hasEnded_ || loop_ != seen; });
                if (hasEnded_) return;
                seen = loop_;
            }
            takeParts();
            const std::lock_guard lock(mutex_);
            if (--busy_ == 0) isDone_.notify_one();
        }
    }
    void takeParts() {
        try {
            for (size_t i = nextIndex_++; i < count_; i = nextIndex_++) (*work_)(i);
        } catch (...) {
            const std::lock_guard lock(mutex_);
            if (!failure_) failure_ = std::current_exception();
            nextIndex_ = count_;
        }
    }

    std::mutex mutex_;
    std::condition_variable hasWork_, isDone_;
    const std::function<void(size_t)>* work_ = nullptr;
    std::atomic<size_t> nextIndex_ = 0;
    size_t count_ = 0, busy_ = 0, loop_ = 0;
    bool hasEnded_ = false;
    std::exception_ptr failure_;
    std::vector<std::thread> threads_;
};

}  // namespace vexa
