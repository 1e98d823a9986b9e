// Statistics of a moving window over a plane. `work` gets one row of results for each row of positions at which the
// whole window lies inside the plane.
//
// Infinite values and not-a-number affect only the windows that contain them. Minimum and maximum ignore not-a-number
// unless there is nothing else; in the order of values it comes last.
//
// Results don't depend on the blocks in which a raster is read. The exceptions are the last digits of means and
// deviations of floats, and of deviations of 32-bit integers, which are rounded on the way.
#pragma once

#include "filter/basic_filter.h"

#include <functional>

namespace vexa {

enum class FocalStatistic { minimum = 1, maximum, mean, standardDeviation, median, majority, minority };

// The results for one row of positions, by column.
template<class T> struct FocalRow {
    int32_t y;  // the top row of the windows
    int32_t count;
    const T* results;
    // The positions with a result, marked at the first pixel of their window; null if all have one.
    const BitMask* resultMask;
};

// There is no result for windows without a valid pixel, and for ties in majority and minority. `work` may write into
// the plane immediately.
template<class T>
void focalStatistics(const PlaneView<T>& plane, const FilterWindow& window, FocalStatistic statistic,
                     const std::function<void(const FocalRow<T>&)>& work);

}  // namespace vexa
