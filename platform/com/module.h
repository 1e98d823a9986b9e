// State shared by all objects of one library: the count of live objects (the library may be unloaded at 0) and the
// classes that can be created. Its symbols are hidden, so that each library has its own copy.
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
    const char* programPrefix = VEXA_PROGRAM_PREFIX;  // prefix of the classes' program ids
    std::atomic<int32_t> liveCount = 0;               // objects, locks and threads of the library
    std::array<ClassEntry*, 512> classes{};           // a hash table by class id; filled while the library is loaded
    std::array<void (*)(), 8> keepers{};              // called when the host asks whether libraries can be unloaded
};

// Constant-initialised, since classes register themselves in static constructors, which run in any order.
inline constinit Module thisModule;

// Lets a cache outlive its last user. Before the library is unloaded, `drop` empties the cache and joins its thread, if
// there is one. Define a static Keeper in the file that has the cache.
struct Keeper {
    explicit Keeper(void (*drop)()) {
        size_t free = 0;
        while (thisModule.keepers.at(free)) ++free;
        thisModule.keepers[free] = drop;
    }
};

// Held by every thread that the library starts, until the thread is joined.
class LiveThread {
public:
    LiveThread() { ++thisModule.liveCount; }
    ~LiveThread() { --thisModule.liveCount; }
    LiveThread(const LiveThread&) = delete;
    LiveThread& operator=(const LiveThread&) = delete;
};

}  // namespace vexa
#pragma GCC visibility pop
