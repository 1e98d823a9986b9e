// Statistics of a window that moves over a plane: one row of results for each row of positions at which the whole
// window lies on the plane. What a filter does with the results is its own business.
//
// Pixels that are not a number or infinite spoil only the windows that hold them. Minimum and maximum pass over them as
// long as there is anything else; in order they come last.
//
// Results are the same in whatever block a raster is read, but for the last digits of means and deviations of floats and
// of deviations of 32-bit pixels: those are rounded on the way.
#pragma once

#include "filter/basic_filter.h"

#include <functional>

namespace vexa {

enum class FocalStatistic { minimum = 1, maximum, mean, standardDeviation, median, majority, minority };

// What came out for one row of positions, in the order of their columns.
template<class T> struct FocalRow {
    int32_t y;  // of the windows' uppermost row
    int32_t count;
    const T* results;
    const BitMask* defined;  // for the whole plane, at the windows' first pixels; null when there always is a result
};

// Windows without a valid pixel, and ties, have no result. `work` may write into the plane at once.
template<class T>
void focalStatistics(const PlaneView<T>& plane, const FilterWindow& window, FocalStatistic statistic,
                     const std::function<void(const FocalRow<T>&)>& work);

}  // namespace vexa
