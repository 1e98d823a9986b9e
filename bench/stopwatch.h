// Measures the time of some work, the best of several runs, because other processes can only make it longer.
#pragma once

#include <algorithm>
#include <chrono>

// `prepare` comes before each run and isn't counted.
template<class Work, class Prepare> double bestSeconds(int runs, Work&& work, Prepare&& prepare) {
    double best = 1e9;
    for (int run = 0; run < runs; ++run) {
        prepare();
        const auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}
template<class Work> double bestSeconds(int runs, Work&& work) {
    return bestSeconds(runs, work, [] {});
}
