// A clock for whoever looks at something now and then: it costs next to nothing, and goes on every few ms.
#pragma once

#include <cstdint>
#include <ctime>

namespace vexa {

inline int64_t hundredthsOfSecond() {
    timespec now;
    ::clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    return int64_t{now.tv_sec} * 100 + now.tv_nsec / 10'000'000;
}

}  // namespace vexa
