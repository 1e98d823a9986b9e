// How the statistics of moving windows are found. It takes compilers long, so each pair of pixel types has a file of its own.
#pragma once

#include "filter/focal_statistics.h"

#include "filter/focal_counts.h"
#include "filter/focal_extremes.h"
#include "filter/focal_means.h"
#include "filter/focal_medians.h"
#include "filter/window_mask.h"

namespace vexa {

// A statistic takes the plane's rows in one by one (`enter`), and then tells its results for the windows that end in the
// last one (`find`): in the place that it is given, or where it has them already.
template<class T, class Statistic>
void slide(const PlaneView<T>& plane, const FilterWindow& window, Statistic statistic,
           const std::function<void(const FocalRow<T>&)>& work, bool holes) {
    constexpr bool ties = requires { statistic.defined(); };
    const int32_t positions = plane.width - window.columns + 1;
    AlignedVector<T> results(wholeVectors(static_cast<size_t>(plane.width)));
    std::optional<WindowMask> defined;
    if (ties || holes) defined.emplace(plane.valid, plane.width, window);
    for (int32_t y = 0; y < plane.height; ++y) {
        // The next row is on its way while this one is worked on.
        for (int32_t x = 0; x < plane.width && y + 1 < plane.height; x += 64 / sizeof(T))
            __builtin_prefetch(plane.row(y + 1) + x);
        statistic.enter(y);
        const int32_t top = y - window.rows + 1;
        if (top < 0) continue;
        const T* found = statistic.find(results.data(), static_cast<size_t>(positions), top);
        if constexpr (ties)
            bytesToMask(statistic.defined(), static_cast<size_t>(positions), defined->mask(), plane.index(0, top));
        work({top, positions, found, defined ? &defined->mask() : nullptr});
    }
}

template<class T>
void focalStatistics(const PlaneView<T>& plane, const FilterWindow& window, FocalStatistic statistic,
                     const std::function<void(const FocalRow<T>&)>& work) {
    if (window.columns > plane.width || window.rows > plane.height) return;
    const int64_t pixels = int64_t{window.columns} * window.rows;
    const bool holes = !plane.valid.allValid();
    const auto run = [&](auto made) { slide<T>(plane, window, std::move(made), work, holes); };
    switch (statistic) {
        case FocalStatistic::minimum: return run(Extremes<T, true>(plane, window, holes));
        case FocalStatistic::maximum: return run(Extremes<T, false>(plane, window, holes));
        case FocalStatistic::mean:
            if constexpr (std::is_same_v<T, uint8_t>)
                if (pixels <= 257) return run(Means<T, uint16_t, false>(plane, window, holes));
            if constexpr (sizeof(T) <= 2)
                if (pixels <= 32768) return run(Means<T, int32_t, false>(plane, window, holes));
            return run(Means<T, double, false>(plane, window, holes));
        case FocalStatistic::standardDeviation: return run(Means<T, double, true>(plane, window, holes));
        case FocalStatistic::median:
            if (pixels <= WindowMedian<OrderKey<T>>::most) return run(Medians<T>(plane, window, holes));
            return run(CountedWindows<T, MedianCounts>(plane, window));
        case FocalStatistic::majority:
        case FocalStatistic::minority:
            return run(CountedWindows<T, FrequencyCounts>(plane, window, statistic == FocalStatistic::majority));
    }
}

#define VEXA_FOCAL(T)                                                                          \
    template void focalStatistics<T>(const PlaneView<T>&, const FilterWindow&, FocalStatistic, \
                                     const std::function<void(const FocalRow<T>&)>&);

}  // namespace vexa
