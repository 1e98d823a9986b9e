// A cheap clock for code that checks something at intervals. It has a resolution of a few milliseconds.
#pragma once

#include <algorithm>
#include <cstdint>
#include <ctime>

namespace vexa {

inline int64_t hundredthsOfSecond() {
    timespec now;
    ::clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    return int64_t{now.tv_sec} * 100 + now.tv_nsec / 10'000'000;
}

// The time of the next check of files, after one that began at `start`. The pause is at least 20 times as long as the
// check took: folders on a slow network would otherwise take up most of the caller's time.
inline int64_t nextCheckAfter(int64_t start, int64_t usualRest) {
    const int64_t now = hundredthsOfSecond();
    return now + std::max(usualRest, 20 * (now - start));
}

}  // namespace vexa
