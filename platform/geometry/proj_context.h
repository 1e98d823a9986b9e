// PROJ for the calling thread: it isn't safe for several at once. Grids are those that are installed, unless the
// environment lets PROJ fetch others (PROJ_NETWORK).
#pragma once

#include "platform/com/error.h"
#include "platform/com/thread_value.h"

#include <proj.h>
#include <proj_experimental.h>

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace vexa {

class SpatialReference;
struct Box2;

PJ_CONTEXT* projContext();
std::string projError();  // of the last call

struct DestroyPj {
    void operator()(PJ* object) const { proj_destroy(object); }
};
using PjPtr = std::unique_ptr<PJ, DestroyPj>;

// All ways between two systems that can be carried out here, the best one first. `area` in degrees; guesses pass over the
// difference of two datums.
std::vector<PjPtr> operationsBetween(const SpatialReference& from, const SpatialReference& to, const Box2& area,
                                     bool withGuesses = false);

// PROJ's objects are dear to make and belong to one thread: it keeps those that it used last. An object stays at least
// until some hundred others were asked for.
template<class Key> class PjCache {
public:
    PjCache() { projContext(); }  // ends after the objects
    template<class Make> PJ* get(const Key& key, Make&& make) {
        if (const auto found = kept_.find(key); found != kept_.end()) {
            found->second.used = ++clock_;
            return found->second.object.get();
        }
        PjPtr made = make();
        if (kept_.size() >= 300)
            kept_.erase(std::min_element(kept_.begin(), kept_.end(),
                                         [](auto& a, auto& b) { return a.second.used < b.second.used; }));
        return (kept_[key] = {std::move(made), ++clock_}).object.get();
    }

private:
    struct Kept {
        PjPtr object;
        uint64_t used = 0;
    };
    std::map<Key, Kept> kept_;
    uint64_t clock_ = 0;
};

}  // namespace vexa
