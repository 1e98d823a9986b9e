// Long work far below asks whether somebody still waits for it; whoever runs it tells how to find out:
//
//     const StillWanted asking([&] { status.FireSteps(0); });   // raises once it isn't
//     ... for (each row) { checkWanted(); ... }                 // somewhere below
//
// Threads of `inOrder` ask for the one that started them, too. Therefore what is asked must bear any thread.
#pragma once

#include <functional>

namespace vexa {

class StillWanted {
public:
    explicit StillWanted(std::function<void()> ask);
    explicit StillWanted(const StillWanted* caller);  // on a thread that works for another one
    ~StillWanted();
    StillWanted(const StillWanted&) = delete;
    StillWanted& operator=(const StillWanted&) = delete;

    static const StillWanted* ofThisThread();  // null when nobody wants to stop
    void check() const { ask_(); }

private:
    const std::function<void()> ask_;
    const StillWanted* const before_;
};

inline void checkWanted() {
    if (const StillWanted* asking = StillWanted::ofThisThread()) asking->check();
}

}  // namespace vexa
