// What is usual where some are far off.
#pragma once

#include <algorithm>
#include <vector>

namespace vexa {

// The value in the middle, of two the greater one. There must be some, and they come into another order.
inline double middleOf(std::vector<double>& values) {
    const auto middle = values.begin() + static_cast<ptrdiff_t>(values.size() / 2);
    std::ranges::nth_element(values, middle);
    return *middle;
}

}  // namespace vexa
