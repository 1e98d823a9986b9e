#include "color/points/odd_sights.h"

#include "platform/core/median.h"
#include "statistics/band_statistics.h"

#include <algorithm>
#include <cmath>

namespace vexa {

void addOddSights(const std::vector<SharedPlace>& points, const std::vector<PointColors>& colors,
                  std::vector<bool>& isOdd) {
    Moments ground;
    std::vector<double> differences;
    for (const SharedPlace& point : points) {
        Moments seen;
        for (const ColorSight& sight : point) seen.add(correctedValue(sight, colors), 1);
        differences.push_back(seen.maximum - seen.minimum);
        ground.merge(seen);
    }
    if (differences.empty()) return;
    // Images agree so well on calm water that all land would count as odd beside it. So a cloud must also differ from
    // the ground by at least half of the ground's own variation.
    // bench/colors.py tells which mosaics a change of these limits makes worse.
    std::vector<double> sorted = differences;
    const double most = std::max(4 * upperMedian(sorted), std::sqrt(ground.squares / ground.weight) / 2);
    std::vector<double> values;
    size_t first = 0;  // index of the place's first sight
    for (size_t place = 0; place < points.size(); first += points[place++].size()) {
        if (differences[place] <= most) continue;
        values.clear();
        for (const ColorSight& sight : points[place]) values.push_back(correctedValue(sight, colors));
        for (size_t i = 0; i < values.size(); ++i) {
            // An image is odd if it agrees with fewer than half of the others.
            const auto alike =
                std::ranges::count_if(values, [&](double other) { return std::fabs(other - values[i]) <= most; }) - 1;
            if (2 * alike < std::ssize(values) - 1) isOdd[first + i] = true;
        }
    }
}

}  // namespace vexa
