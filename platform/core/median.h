// The median.
#pragma once

#include <algorithm>
#include <vector>

namespace vexa {

// The median; of an even number of values the greater one in the middle. `values` must not be empty, and is reordered.
inline double upperMedian(std::vector<double>& values) {
    const auto middle = values.begin() + static_cast<ptrdiff_t>(values.size() / 2);
    std::ranges::nth_element(values, middle);
    return *middle;
}

}  // namespace vexa
