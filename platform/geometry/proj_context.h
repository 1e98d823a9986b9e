// Gives each thread its own PROJ context, as a context can't be shared by threads. Only installed grids are used,
// unless the environment lets PROJ download others (PROJ_NETWORK).
#pragma once

#include "platform/com/error.h"
#include "platform/com/thread_value.h"

#include <proj.h>
#include <proj_experimental.h>

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace vexa {

class SpatialReference;
struct Box2;

PJ_CONTEXT* projContext();
std::string projError();  // text of the last error on this thread

struct DestroyPj {
    void operator()(PJ* object) const { proj_destroy(object); }
};
using PjPtr = std::unique_ptr<PJ, DestroyPj>;

// The best operation for each place, which PROJ chooses point by point. Raises E_FAIL when there is none.
PjPtr bestOperations(const SpatialReference& from, const SpatialReference& to);
// All usable operations between two systems, the best first. `area` is in degrees. `withGuesses` includes ballpark
// operations, which ignore the difference between two datums.
std::vector<PjPtr> operationsBetween(const SpatialReference& from, const SpatialReference& to, const Box2& area,
                                     bool withGuesses = false);
[[noreturn]] void failWithoutTransformation(const SpatialReference& from, const SpatialReference& to);

// Caches PROJ objects for a thread, as they are slow to create and can't be shared by threads. An object stays valid
// until some hundred others have been requested.
template<class Key> class PjCache {
public:
    PjCache() { projContext(); }  // creates the context first, so that it is destroyed after the objects
    template<class Make> PJ* get(const Key& key, Make&& make) {
        if (const auto found = cache_.find(key); found != cache_.end()) {
            found->second.lastUse = ++clock_;
            return found->second.object.get();
        }
        PjPtr made = make();
        if (cache_.size() >= 300)
            cache_.erase(std::min_element(cache_.begin(), cache_.end(),
                                          [](auto& a, auto& b) { return a.second.lastUse < b.second.lastUse; }));
        return (cache_[key] = {std::move(made), ++clock_}).object.get();
    }

private:
    struct Kept {
        PjPtr object;
        uint64_t lastUse = 0;
    };
    std::map<Key, Kept> cache_;
    uint64_t clock_ = 0;
};

// Caches what `make` gives for a key, for all threads. Each place in the code that calls this has a cache of its own.
template<class Key, class Make> auto cached(const Key& key, Make&& make) {
    static std::mutex lock;
    static std::map<Key, decltype(make())> cache;
    {
        const std::lock_guard guard(lock);
        if (const auto found = cache.find(key); found != cache.end()) return found->second;
    }
    auto made = make();
    const std::lock_guard guard(lock);
    if (cache.size() >= 1000) cache.clear();
    return cache.try_emplace(key, std::move(made)).first->second;
}

}  // namespace vexa
