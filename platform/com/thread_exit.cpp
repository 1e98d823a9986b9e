#include "platform/com/thread_exit.h"

#include <pthread.h>

#include <algorithm>
#include <new>
#include <utility>
#include <vector>

// Registers destructors in the C++ runtime. Unlike a thread-local object, it can be used while the thread is ending.
extern "C" int __cxa_thread_atexit(void (*end)(void*), void* object, void* library) noexcept;
extern "C" void* __dso_handle;

namespace vexa {
namespace {

using Works = std::vector<std::pair<void (*)(void*), void*>>;

void run(Works& works) {
    while (!works.empty()) {
        const auto [work, data] = works.back();
        works.pop_back();
        work(data);
    }
}

thread_local Works* pendingWorks = nullptr;

void runPending(void*) {
    run(*pendingWorks);
    delete std::exchange(pendingWorks, nullptr);
}

// The system destroys the values of such keys after all thread-local objects of the thread, and repeats this as long as
// new values appear.
pthread_key_t keyDestroyedLast() {
    static const pthread_key_t key = [] {
        pthread_key_t newKey;
        const auto runLate = [](void* data) {
            auto* works = static_cast<Works*>(data);
            run(*works);
            delete works;
        };
        if (pthread_key_create(&newKey, runLate) != 0) throw std::bad_alloc();
        return newKey;
    }();
    return key;
}

}  // namespace

void atThreadExit(void (*work)(void*), void* data) {
    if (!pendingWorks) {
        pendingWorks = new Works;
        __cxa_thread_atexit(&runPending, nullptr, &__dso_handle);
    }
    pendingWorks->emplace_back(work, data);
}

void forgetThreadExit(void (*work)(void*), void* data) {
    if (!pendingWorks) return;
    const auto found = std::find(pendingWorks->begin(), pendingWorks->end(), std::pair{work, data});
    if (found != pendingWorks->end()) pendingWorks->erase(found);
}

void afterThreadExit(void (*work)(void*), void* data) {
    auto* works = static_cast<Works*>(pthread_getspecific(keyDestroyedLast()));
    if (!works) {
        works = new Works;
        if (pthread_setspecific(keyDestroyedLast(), works) != 0) {
            delete works;
            throw std::bad_alloc();
        }
    }
    works->emplace_back(work, data);
}

}  // namespace vexa
