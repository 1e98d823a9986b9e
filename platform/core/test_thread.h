// For tests: runs work on a thread with a stack of a given size.
#pragma once

#include <pthread.h>

#include <functional>
#include <stdexcept>

namespace vexa {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr size_t roomForChecks = 16;  // sanitisers need this many times as much stack
#else
inline constexpr size_t roomForChecks = 1;
#endif

inline void onSmallThread(size_t kilobytes, std::function<void()> work) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, roomForChecks * kilobytes << 10);
    const auto run = [](void* body) -> void* { return (*static_cast<std::function<void()>*>(body))(), nullptr; };
    pthread_t thread;
    if (pthread_create(&thread, &attributes, run, &work) != 0) throw std::runtime_error("no thread");
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
}

}  // namespace vexa
