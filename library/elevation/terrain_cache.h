// A cache of terrains. A terrain stays for three minutes after its last use, and at most sixteen unused ones are kept.
// A thread removes the others, and ends when the cache is empty.
#pragma once

#include "elevation/terrain.h"

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

namespace vexa {

using Terrain = std::shared_ptr<const TerrainHelper>;

class TerrainCache {
public:
    using Clock = std::chrono::steady_clock;

    TerrainCache() = default;
    ~TerrainCache();

    // Returns the first terrain that fits, or makes a new one. Other callers that need a new terrain wait for it, and
    // search the cache again before they make their own.
    Terrain findOrMake(const std::function<bool(const TerrainHelper&)>& fits, const std::function<Terrain()>& make);

    void sweep(Clock::time_point now);  // called by the thread every ten seconds
    bool release();                     // removes all unused terrains; returns whether the cache is empty

private:
    struct Kept {
        Terrain terrain;
        Clock::time_point lastUse;
        bool isIdle() const { return terrain.use_count() == 1; }
    };
    Terrain find(const std::function<bool(const TerrainHelper&)>& fits);
    void sweepLocked(Clock::time_point now);
    void startWatch();

    std::mutex making_, mutex_;
    std::vector<Kept> terrains_;
    std::condition_variable ending_;
    bool isWatched_ = false, end_ = false;
    std::thread watch_;
};

}  // namespace vexa
