// Implementation of focalStatistics. The templates compile slowly, so that each pair of pixel types has a source file
// of its own.
#pragma once

#include "filter/focal_statistics.h"

#include "filter/focal_counts.h"
#include "filter/focal_extremes.h"
#include "filter/focal_means.h"
#include "filter/focal_medians.h"
#include "filter/window_mask.h"

namespace vexa {

// Moves a window down the plane. `enter` gives the statistic one more row; `find` returns the results of the windows
// that end in this row, either in the buffer that it gets or in one of its own.
template<class T, class Statistic>
void slide(const PlaneView<T>& plane, const FilterWindow& window, Statistic statistic,
           const std::function<void(const FocalRow<T>&)>& work, bool holes) {
    constexpr bool ties = requires { statistic.defined(); };
    const int32_t positions = plane.width - window.columns + 1;
    AlignedVector<T> results(wholeVectors(static_cast<size_t>(plane.width)));
    std::optional<WindowMask> resultMask;
    if (ties || holes) resultMask.emplace(plane.mask, plane.width, window);
    for (int32_t y = 0; y < plane.height; ++y) {
        // Prefetches the next row.
        for (int32_t x = 0; x < plane.width && y + 1 < plane.height; x += 64 / sizeof(T))
            __builtin_prefetch(plane.row(y + 1) + x);
        statistic.enter(y);
        const int32_t top = y - window.rows + 1;
        if (top < 0) continue;
        const T* found = statistic.find(results.data(), static_cast<size_t>(positions), top);
        if constexpr (ties)
            bytesToMask(statistic.defined(), static_cast<size_t>(positions), resultMask->mask(), plane.index(0, top));
        work({top, positions, found, resultMask ? &resultMask->mask() : nullptr});
    }
}

template<class T>
void focalStatistics(const PlaneView<T>& plane, const FilterWindow& window, FocalStatistic statistic,
                     const std::function<void(const FocalRow<T>&)>& work) {
    if (window.columns > plane.width || window.rows > plane.height) return;
    const int64_t pixels = int64_t{window.columns} * window.rows;
    const bool holes = !plane.mask.allValid();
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
            if (pixels <= WindowMedian<OrderKey<T>>::maxPixels) return run(Medians<T>(plane, window, holes));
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
