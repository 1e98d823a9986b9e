/*
 * Computes one statistic for each whole window of a plane and hands the results on row by row.
 * focalStatistics() picks the cheapest implementation whose numbers can hold the window, and
 * slide() drives it: a row enters, and once enough rows are in, the results for the window that
 * ends there go to the caller's function. Windows that would reach over the plane's edge get no
 * result.
 */
#include "filter/focal_statistics.h"

#include "filter/focal_extremes.h"
#include "filter/focal_means.h"
#include "filter/focal_medians.h"
#include "filter/focal_orders.h"

namespace vexa {
namespace {

template <class T, class Statistic>
void slide(const PlaneView<T>& plane, const FilterWindow& window, Statistic statistic,
           const std::function<void(const FocalRow<T>&)>& work) {
    const int32_t positions = plane.width - window.columns + 1;
    std::vector<T> results(static_cast<size_t>(positions));
    for (int32_t y = 0; y < plane.height; ++y) {
        statistic.enter(y);
        // The top row of the window that ends in row y: with 3 rows, y = 2 gives the first window,
        // at 0.
        const int32_t first = y - window.rows + 1;
        if (first < 0) continue;
        const Found<T> found = statistic.find(results.data(), results.size(), first);
        // The results buffer is used again for the next row, so `work` has to use or copy the
        // values before it returns.
        work({first, found.results, found.defined, positions});
    }
}

}  // namespace

template <class T>
void focalStatistics(const PlaneView<T>& plane, const FilterWindow& window, FocalStatistic statistic,
                     const std::function<void(const FocalRow<T>&)>& work) {
    // This also keeps the number of positions in slide() at 1 or more.
    if (window.columns > plane.width || window.rows > plane.height) return;
    const int64_t pixels = int64_t{window.columns} * window.rows;
    switch (statistic) {
        case FocalStatistic::minimum: return slide<T>(plane, window, Extremes<T, true>(plane, window), work);
        case FocalStatistic::maximum: return slide<T>(plane, window, Extremes<T, false>(plane, window), work);
        case FocalStatistic::mean:
            // 257 pixels of 255 add up to 65535, the most that uint16_t holds; 258 could overflow
            // it.
            if constexpr (std::is_same_v<T, uint8_t>)
                if (pixels <= 257) return slide<T>(plane, window, Means<T, uint16_t, false>(plane, window), work);
            // 32768 pixels of 65535 add up to 2147450880, just within int32_t.
            if constexpr (sizeof(T) <= 2)
                if (pixels <= 32768) return slide<T>(plane, window, Means<T, int32_t, false>(plane, window), work);
            return slide<T>(plane, window, Means<T, double, false>(plane, window), work);
        case FocalStatistic::standardDeviation:
            return slide<T>(plane, window, Means<T, double, true>(plane, window), work);
        case FocalStatistic::median:
            // Windows with more pixels than WindowMedian takes fall through to Ordered.
            if (pixels <= WindowMedian<OrderKey<T>>::most)
                return slide<T>(plane, window, Medians<T>(plane, window), work);
            [[fallthrough]];
        default: slide<T>(plane, window, Ordered<T>(plane, window, statistic), work);
    }
}

// The template's body is only in this file, so a pixel type has to be listed here before other
// files can link to it.
#define VEXA_FOCAL(T)                                                                          \
    template void focalStatistics<T>(const PlaneView<T>&, const FilterWindow&, FocalStatistic, \
                                     const std::function<void(const FocalRow<T>&)>&);
VEXA_FOCAL(uint8_t)
VEXA_FOCAL(int8_t)
VEXA_FOCAL(uint16_t)
VEXA_FOCAL(int16_t)
VEXA_FOCAL(uint32_t)
VEXA_FOCAL(int32_t)
VEXA_FOCAL(float)
VEXA_FOCAL(double)

}  // namespace vexa
