// What the statistics of a moving window have in common. Each takes the rows in one by one (`enter`) and then tells its
// results at the positions of windows that end in the last one (`find`).
#pragma once

#include <cstdint>

namespace vexa {

// In the place that `find` was given, or where the statistic has them already.
template<class T>
struct Found {
    const T* results;
    const uint8_t* defined;  // 1 for each that is; only ties need it
};

}  // namespace vexa
