// A clock for whoever looks at something now and then: it costs next to nothing, and goes on every few ms.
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

// When to look again after a look that began at `start`: folders on the network answer slowly, and whoever waits for them would do
// little else.
inline int64_t nextLookAfter(int64_t start, int64_t usualRest) {
    const int64_t now = hundredthsOfSecond();
    return now + std::max(usualRest, 20 * (now - start));
}

}  // namespace vexa
