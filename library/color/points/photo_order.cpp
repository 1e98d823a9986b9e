#include "color/points/photo_order.h"

#include "platform/core/median.h"

#include <algorithm>
#include <cmath>

namespace vexa {

std::vector<double> sortByTime(std::vector<size_t>& images, const std::vector<double>& times) {
    constexpr double second = 1.0 / 86400;
    const auto timeOf = [&](size_t image) { return std::isfinite(times[image]) ? times[image] : INFINITY; };
    std::ranges::stable_sort(images, {}, timeOf);
    std::vector<double> breaks;
    for (size_t i = 1; i < images.size(); ++i) {
        const double pause = timeOf(images[i]) - timeOf(images[i - 1]);
        breaks.push_back(std::isfinite(pause) ? pause : 0);
    }
    std::vector<double> sorted = breaks;
    const double usual = std::max(upperMedian(sorted), second);
    std::vector<double> numbers{0};
    for (const double one : breaks) numbers.push_back(numbers.back() + std::max(one / usual, 1.0));
    return numbers;
}

}  // namespace vexa
