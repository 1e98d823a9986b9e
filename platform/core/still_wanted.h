// Lets long work in lower layers find out whether it was cancelled. The caller installs the question:
//
//     const StillWanted asking([&] { status.FireSteps(0); });   // raises after a cancellation
//     ... for (each row) { checkWanted(); ... }                 // somewhere below
//
// Threads of `inOrder` ask the question of the thread that started them. It must therefore be safe on any thread.
#pragma once

#include <functional>

namespace vexa {

class StillWanted {
public:
    explicit StillWanted(std::function<void()> ask);
    explicit StillWanted(const StillWanted* caller);  // for a thread that works on behalf of another
    ~StillWanted();
    StillWanted(const StillWanted&) = delete;
    StillWanted& operator=(const StillWanted&) = delete;

    static const StillWanted* ofThisThread();  // null when the work can't be cancelled
    void check() const { ask_(); }

private:
    const std::function<void()> ask_;
    const StillWanted* const outerQuestion_;
};

inline void checkWanted() {
    if (const StillWanted* asking = StillWanted::ofThisThread()) asking->check();
}

}  // namespace vexa
