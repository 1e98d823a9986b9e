#include "color/points/odd_places.h"

#include "platform/core/middle.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace vexa {
namespace {

// Images that are the same but for rounding have no odd places.
bool isFar(double apart, double usual) {
    constexpr double far = 4, halfALevel = 0.002;
    return apart > far * std::max(usual, halfALevel);
}

}  // namespace

void addUnusual(const std::vector<SharedPlace>& points, std::vector<bool>& isOdd) {
    struct Seen {
        size_t place;
        double difference;
    };
    std::map<std::pair<int32_t, int32_t>, std::vector<Seen>> pairs;
    for (size_t place = 0; place < points.size(); ++place)
        for (size_t i = 1; i < points[place].size(); ++i) {
            const ColorSight &one = points[place][i - 1], &other = points[place][i];
            pairs[{one.image, other.image}].push_back({place, other.value - one.value});
        }
    std::vector<double> sorted;
    for (auto& [images, seen] : pairs) {
        const auto usual = [&] {
            sorted.clear();
            for (const Seen& one : seen) sorted.push_back(one.difference);
            return middleOf(sorted);
        };
        const double middle = usual();
        for (Seen& one : seen) one.difference = std::fabs(one.difference - middle);
        const double apart = usual();
        for (const Seen& one : seen)
            if (isFar(one.difference, apart)) isOdd[one.place] = true;
    }
}

void addApart(const std::vector<SharedPlace>& points, const std::vector<PointColors>& colors,
              std::vector<bool>& isOdd) {
    std::vector<double> apart;
    for (const SharedPlace& point : points) {
        double least = INFINITY, most = -INFINITY;
        for (const ColorSight& sight : point) {
            const double value = correctedValue(sight, colors);
            least = std::min(least, value), most = std::max(most, value);
        }
        apart.push_back(most - least);
    }
    if (apart.empty()) return;
    std::vector<double> sorted = apart;
    const double usual = middleOf(sorted);
    for (size_t place = 0; place < apart.size(); ++place)
        if (isFar(apart[place], usual)) isOdd[place] = true;
}

}  // namespace vexa
