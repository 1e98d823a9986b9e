// Processes many parts in parallel and hands over their results in order:
//
//     inOrder(tiles.size(), 8, [&](size_t i) { return read(tiles[i]); },
//             [&](size_t i, Block block) { write(tiles[i], block); });
//
// `make` runs on the given number of threads, a few parts ahead; with 0 threads it runs on the caller's. `take` always
// runs on the caller's thread. So does `meanwhile`, at intervals while the caller waits: it may ask whether to go on.
// The first exception, or a `take` that answers false, ends the work. Long parts can stop early by calling
// `checkWanted`.
#pragma once

#include "platform/com/error.h"
#include "platform/com/module.h"
#include "platform/core/still_wanted.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <type_traits>
#include <vector>

namespace vexa {

struct JustWait {
    void operator()() const {}
};

template<class Make, class Take, class Meanwhile = JustWait>
void inOrder(size_t count, size_t threads, Make&& make, Take&& take, Meanwhile&& meanwhile = {}) {
    using Result = std::invoke_result_t<Make&, size_t>;
    const auto goesOn = [&](size_t i, Result&& result) {
        if constexpr (std::is_same_v<std::invoke_result_t<Take&, size_t, Result>, bool>) {
            return take(i, std::move(result));
        } else {
            take(i, std::move(result));
            return true;
        }
    };
    const auto workAlone = [&] {
        for (size_t i = 0; i < count && goesOn(i, make(i)); ++i) {}
    };
    // Even a single part is made by another thread if the caller has something to do meanwhile.
    if (threads == 0 || count == 0 || (count == 1 && std::is_same_v<Meanwhile, JustWait>)) return workAlone();
    std::mutex mutex;
    std::condition_variable hasRoom, isMade;  // each wakes one thread: all of them at once would queue for the mutex
    std::map<size_t, Result> results;
    std::exception_ptr failure;
    size_t nextIndex = 0, takenCount = 0;
    std::atomic<bool> stop = false;
    const StillWanted* const caller = StillWanted::ofThisThread();

    const auto work = [&] {
        const StillWanted asking([&] {
            if (stop) fail(E_CANCELLED, "Nobody needs this part any more.");
            if (caller) caller->check();
        });
        std::unique_lock lock(mutex);
        for (;;) {
            hasRoom.wait(lock, [&] { return stop || nextIndex == count || nextIndex < takenCount + threads + 1; });
            if (stop || nextIndex == count) return;
            const size_t i = nextIndex++;
            lock.unlock();
            std::optional<Result> result;
            std::exception_ptr exception;
            try {
                result.emplace(make(i));
            } catch (...) {
                exception = std::current_exception();
            }
            lock.lock();
            if (result) results.emplace(i, std::move(*result));
            else if (!failure) failure = exception;
            if (exception) stop = true;
            if (exception || i == takenCount) isMade.notify_one();
        }
    };

    const LiveThread alive;
    struct Crew {
        ~Crew() {
            {
                const std::lock_guard lock(mutex);
                stop = true;
            }
            hasRoom.notify_all();
            for (std::thread& thread : threads) thread.join();
        }
        std::mutex& mutex;
        std::condition_variable& hasRoom;
        std::atomic<bool>& stop;
        std::vector<std::thread> threads;
    } crew{mutex, hasRoom, stop};
    try {
        while (crew.threads.size() < std::min(threads, count)) crew.threads.emplace_back(work);
    } catch (const std::system_error&) {  // the process may have reached its limit of threads
        if (crew.threads.empty()) return workAlone();
    }

    for (size_t i = 0; i < count; ++i) {
        std::unique_lock lock(mutex);
        while (!isMade.wait_for(lock, std::chrono::milliseconds(50), [&] { return failure || results.contains(i); })) {
            lock.unlock();
            meanwhile();
            checkWanted();
            lock.lock();
        }
        if (failure) std::rethrow_exception(failure);
        Result result = std::move(results.extract(i).mapped());
        takenCount = i + 1;
        lock.unlock();
        hasRoom.notify_one();
        if (!goesOn(i, std::move(result))) return;
    }
}

}  // namespace vexa
