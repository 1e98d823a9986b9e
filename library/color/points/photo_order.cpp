#include "color/points/photo_order.h"

#include "platform/core/median.h"

#include <cmath>
#include <map>

namespace vexa {
namespace {

// The campaign of each image, by number. Images belong together if there is a way from one to the other, from neighbour to
// neighbour, without a jump in brightness. Neighbours are the two images that see a place nearest to their centres, where
// light from one side matters least.
std::vector<int32_t> campaignsOf(std::vector<SharedPlace> points, size_t imageCount) {
    // bench/colors.py tells which mosaics a change of these constants makes worse.
    constexpr double jump = 4;  // as a multiple of the usual difference between neighbours
    constexpr double leastUsual = 0.01;
    struct Neighbours {
        double first = 0, second = 0;  // sum of the values that each shows at their common places
        double difference() const { return 2 * std::fabs(first - second) / std::max(first + second, 1e-9); }
    };
    std::map<std::pair<int32_t, int32_t>, Neighbours> neighbours;
    for (SharedPlace& point : points) {
        if (point.size() < 2) continue;
        std::ranges::partial_sort(point, point.begin() + 2, {},
                                  [](const ColorSight& sight) { return std::hypot(sight.x, sight.y); });
        if (point[0].image > point[1].image) std::swap(point[0], point[1]);
        Neighbours& both = neighbours[{point[0].image, point[1].image}];
        both.first += point[0].value;
        both.second += point[1].value;
    }
    std::vector<double> differences;
    for (const auto& [pair, both] : neighbours) differences.push_back(both.difference());
    const double usual = differences.empty() ? 0 : upperMedian(differences);
    const double mostAlike = jump * std::max(usual, leastUsual);
    std::vector<SharedPlace> alikePairs;  // each as a place that both images see
    for (const auto& [pair, both] : neighbours)
        if (both.difference() <= mostAlike) alikePairs.push_back({{pair.first}, {pair.second}});
    return connectedImages(alikePairs, imageCount);
}

}  // namespace

std::vector<double> likelyTimes(const std::vector<double>& knownTimes, const std::vector<SharedPlace>& points) {
    constexpr double farFuture = 1e6;  // so that no campaign seems to belong to the images with times
    std::vector<double> times = knownTimes;
    const std::vector<int32_t> campaigns = campaignsOf(points, times.size());
    for (size_t image = 0; image < times.size(); ++image)
        if (!std::isfinite(times[image])) times[image] = farFuture + campaigns[image];
    return times;
}

std::vector<double> sortByTime(std::vector<size_t>& images, const std::vector<double>& times) {
    constexpr double second = 1.0 / 86400;
    std::ranges::stable_sort(images, {}, [&](size_t image) { return times[image]; });
    std::vector<double> breaks;
    for (size_t i = 1; i < images.size(); ++i) breaks.push_back(times[images[i]] - times[images[i - 1]]);
    std::vector<double> sorted = breaks;
    const double usual = std::max(upperMedian(sorted), second);
    std::vector<double> numbers{0};
    for (const double pause : breaks) numbers.push_back(numbers.back() + std::max(pause / usual, 1.0));
    return numbers;
}

}  // namespace vexa
