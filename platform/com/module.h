// What the objects of one library share: how many of them live (the library may be unloaded at none), and the classes
// that can be created. Everything here is hidden, so that each library has its own copy.
#pragma once

#include <vexa/unknown.h>

#include <array>
#include <atomic>

#ifndef VEXA_PROGRAM_PREFIX
#define VEXA_PROGRAM_PREFIX "vexaDataSourcesRaster"
#endif

#pragma GCC visibility push(hidden)
namespace vexa {

class ClassEntry;

struct Module {
    const char* programPrefix = VEXA_PROGRAM_PREFIX;  // of the program ids of its classes
    std::atomic<int32_t> live = 0;                    // objects, locks and threads of the library
    std::array<ClassEntry*, 512> classes{};           // open addressing by class id; filled while the library loads
    std::array<void (*)(), 8> keepers{};              // called when the host asks whether libraries may go
};

// Constant-initialised: classes register themselves before any order of constructors holds.
inline constinit Module thisModule;

// For what is kept after its last user has gone, because it may be wanted again: `drop` lets go of it, and of any thread
// that looks after it. One object, static, in the file that keeps.
struct Keeper {
    explicit Keeper(void (*drop)()) {
        size_t free = 0;
        while (thisModule.keepers.at(free)) ++free;
        thisModule.keepers[free] = drop;
    }
};

// Held by every thread that the library starts, until it is joined.
class LiveThread {
public:
    LiveThread() { ++thisModule.live; }
    ~LiveThread() { --thisModule.live; }
    LiveThread(const LiveThread&) = delete;
    LiveThread& operator=(const LiveThread&) = delete;
};

}  // namespace vexa
#pragma GCC visibility pop
