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
        const std::lock_guard lock(mutex_);
        end_ = true;
    }
    ending_.notify_all();
    if (watch_.joinable()) watch_.join();
}

Terrain TerrainCache::find(const std::function<bool(const TerrainHelper&)>& fits) {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find_if(kept_, [&](const Kept& kept) { return fits(*kept.terrain); });
    if (found == kept_.end()) return {};
    found->used = Clock::now();
    return found->terrain;
}

Terrain TerrainCache::findOrMake(const std::function<bool(const TerrainHelper&)>& fits,
                                 const std::function<Terrain()>& make) {
    if (Terrain known = find(fits)) return known;
    const std::lock_guard making(making_);
    if (Terrain known = find(fits)) return known;
    Terrain made = make();
    const std::lock_guard lock(mutex_);
    kept_.push_back({made, Clock::now()});
    startWatch();
    return made;
}

void TerrainCache::startWatch() {
    if (watched_) return;
    if (watch_.joinable()) watch_.join();  // its thread has ended or is about to
    try {
        watch_ = std::thread([this, alive = std::make_unique<LiveThread>()] {
            std::unique_lock lock(mutex_);
            while (!kept_.empty() && !ending_.wait_for(lock, betweenSweeps, [&] { return end_; }))
                sweepLocked(Clock::now());
            watched_ = false;
        });
        watched_ = true;
    } catch (const std::system_error&) {
        sweepLocked(Clock::now());  // without a thread, each new terrain triggers the cleaning
    }
}

void TerrainCache::sweep(Clock::time_point now) {
    const std::lock_guard lock(mutex_);
    sweepLocked(now);
}

void TerrainCache::sweepLocked(Clock::time_point now) {
    for (Kept& kept : kept_)
        if (!kept.isIdle()) kept.used = now;
    std::erase_if(kept_, [&](const Kept& kept) { return kept.isIdle() && kept.used + idleTime < now; });
    const auto idle = static_cast<size_t>(std::ranges::count_if(kept_, &Kept::isIdle));
    if (idle <= mostIdle) return;
    std::ranges::sort(kept_, {}, &Kept::used);  // terrains in use have the latest times
    kept_.erase(kept_.begin(), kept_.begin() + static_cast<ptrdiff_t>(idle - mostIdle));
}

bool TerrainCache::release() {
    const std::lock_guard lock(mutex_);
    std::erase_if(kept_, [](const Kept& kept) { return kept.isIdle(); });
    return kept_.empty();
}

}  // namespace vexa
