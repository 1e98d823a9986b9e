#include "color/points/odd_places.h"

#include "platform/core/median.h"
#include "statistics/band_statistics.h"

#include <algorithm>
#include <cmath>

namespace vexa {

void addOddPlaces(const std::vector<SharedPlace>& points, const std::vector<PointColors>& colors,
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
    std::vector<double> sorted = differences;
    const double most = std::max(4 * upperMedian(sorted), std::sqrt(ground.squares / ground.weight) / 2);
    for (size_t place = 0; place < differences.size(); ++place)
        if (differences[place] > most) isOdd[place] = true;
}

}  // namespace vexa
