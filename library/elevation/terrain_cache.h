// Terrains that were asked for lately: each stays for three minutes after its last user has gone, and no more than sixteen
// of them wait like that. A thread looks after them as long as there are any.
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

    // The first that is fit, else a new one. Who wants another terrain meanwhile waits, and may find this one.
    Terrain findOrMake(const std::function<bool(const TerrainHelper&)>& fits, const std::function<Terrain()>& make);

    void sweep(Clock::time_point now);  // what the thread does every ten seconds
    bool release();                     // all that nobody uses; true when nothing is left

private:
    struct Kept {
        Terrain terrain;
        Clock::time_point used;
        bool isIdle() const { return terrain.use_count() == 1; }
    };
    Terrain find(const std::function<bool(const TerrainHelper&)>& fits);
    void sweepLocked(Clock::time_point now);
    void startWatch();

    std::mutex making_, mutex_;
    std::vector<Kept> kept_;
    std::condition_variable ending_;
    bool watched_ = false, end_ = false;
    std::thread watch_;
};

}  // namespace vexa
