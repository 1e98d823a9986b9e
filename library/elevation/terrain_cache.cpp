/*
 * Keeps terrains in a list, from which callers get shared pointers, and removes those that nobody
 * else holds. `mutex_` guards the list and the flags and is held briefly, while `making_` is held
 * during a whole build, so that searches go on meanwhile. A caller that builds takes `making_`
 * first and `mutex_` inside it.
 */
#include "elevation/terrain_cache.h"

#include "platform/com/module.h"

#include <algorithm>
#include <system_error>

namespace vexa {
namespace {

constexpr std::chrono::seconds idleTime{180}, betweenSweeps{10};
constexpr size_t mostIdle = 16;

}  // namespace

TerrainCache::~TerrainCache() {
    {
        // The flag changes under the lock, so the thread can't miss it between its test and its
        // wait. The lock must be free again before the join, since the thread needs it to wake up.
        const std::lock_guard lock(mutex_);
        end_ = true;
    }
    ending_.notify_all();
    if (watch_.joinable()) watch_.join();
}

Terrain TerrainCache::find(const std::function<bool(const TerrainHelper&)>& fits) {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find_if(terrains_, [&](const Kept& kept) { return fits(*kept.terrain); });
    if (found == terrains_.end()) return {};
    found->lastUse = Clock::now();
    return found->terrain;
}

Terrain TerrainCache::findOrMake(const std::function<bool(const TerrainHelper&)>& fits,
                                 const std::function<Terrain()>& make) {
    if (Terrain known = find(fits)) return known;
    const std::lock_guard making(making_);
    if (Terrain known = find(fits)) return known;
    Terrain made = make();
    const std::lock_guard lock(mutex_);
    terrains_.push_back({made, Clock::now()});
    startWatch();
    return made;
}

void TerrainCache::startWatch() {
    if (isWatched_) return;
    // The thread clears isWatched_ under `mutex_` as its last use of the cache, so joining it with
    // the mutex held can't deadlock.
    if (watch_.joinable()) watch_.join();  // its thread has ended or is about to
    try {
        watch_ = std::thread([this, alive = std::make_unique<LiveThread>()] {
            std::unique_lock lock(mutex_);
            while (!terrains_.empty() && !ending_.wait_for(lock, betweenSweeps, [&] { return end_; }))
                sweepLocked(Clock::now());
            isWatched_ = false;
        });
        isWatched_ = true;
    } catch (const std::system_error&) {
        sweepLocked(Clock::now());  // without a thread, each new terrain triggers the cleaning
    }
}

void TerrainCache::sweep(Clock::time_point now) {
    const std::lock_guard lock(mutex_);
    sweepLocked(now);
}

void TerrainCache::sweepLocked(Clock::time_point now) {
    // A terrain in use counts as used now, so its idle time starts at the last sweep that saw it
    // in use.
    for (Kept& kept : terrains_)
        if (!kept.isIdle()) kept.lastUse = now;
    std::erase_if(terrains_, [&](const Kept& kept) { return kept.isIdle() && kept.lastUse + idleTime < now; });
    const auto idle = static_cast<size_t>(std::ranges::count_if(terrains_, &Kept::isIdle));
    if (idle <= mostIdle) return;
    std::ranges::sort(terrains_, {}, &Kept::lastUse);  // terrains in use have the latest times
    // With 19 idle terrains, the 3 that were used longest ago go.
    terrains_.erase(terrains_.begin(), terrains_.begin() + static_cast<ptrdiff_t>(idle - mostIdle));
}

bool TerrainCache::release() {
    const std::lock_guard lock(mutex_);
    std::erase_if(terrains_, [](const Kept& kept) { return kept.isIdle(); });
    return terrains_.empty();
}

}  // namespace vexa
