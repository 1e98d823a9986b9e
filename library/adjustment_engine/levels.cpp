#include "adjustment_engine/levels.h"
#include "platform/core/middle.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Where an image shows a point when its level is the point's own height, and how that moves for each unit that the level is higher.
struct Shown {
    Coord at{}, slope{};
    double height = 0;
};

}  // namespace

std::vector<double> levelsOf(const Block& block) {
    const Grouping ofPoint(block.sights, block.points.size(), [](const Sight&sight) { return sight.point; }),
        ofImage(block.sights, block.images.size(), [](const Sight&sight) { return sight.image; });
    std::vector<std::optional<Shown>> shown(block.sights.size());
    for (size_t s = 0; s < shown.size(); ++s) {
        const Sight& sight = block.sights[s];
        const BlockImage& image = block.images[static_cast<size_t>(sight.image)];
        const Vector3& point = block.points[static_cast<size_t>(sight.point)];
        if (!sight.used || !block.missedBy(sight)) continue;
        const double up = point[2] - image.centre[2];
        const Coord slope{(point[0] - image.centre[0]) / up, (point[1] - image.centre[1]) / up};
        if (std::hypot(slope.x, slope.y) < 3)
            shown[s] = {{point[0], point[1]}, slope, point[2]};  // else near the horizon
    }

    std::vector<double> levels(block.images.size(), NAN), heights;
    for (size_t i = 0; i < levels.size(); ++i) {
        heights.clear();
        for (const int32_t s : ofImage.of(i))
            if (const auto& one = shown[static_cast<size_t>(s)]) heights.push_back(one->height);
        if (heights.empty()) continue;
        levels[i] = middleOf(heights);
    }
    // From there each image moves towards where the others show its points.
    const auto placeOf = [&](int32_t s) {
        const Shown& one = *shown[static_cast<size_t>(s)];
        const double up = levels[static_cast<size_t>(block.sights[static_cast<size_t>(s)].image)] - one.height;
        return Coord{one.at.x + up * one.slope.x, one.at.y + up * one.slope.y};
    };
    for (int round = 0; round < 10; ++round)
        for (size_t i = 0; i < levels.size(); ++i) {
            double sum = 0, weights = 0;
            for (const int32_t s : ofImage.of(i)) {
                const auto& one = shown[static_cast<size_t>(s)];
                if (!one) continue;
                const Coord own = placeOf(s);
                const double exact = 1e-3 * std::fabs(one->height - block.images[i].centre[2]);
                for (const int32_t other :
                     ofPoint.of(static_cast<size_t>(block.sights[static_cast<size_t>(s)].point))) {
                    if (other == s || !shown[static_cast<size_t>(other)]) continue;
                    const Coord to = placeOf(other);
                    const double x = to.x - own.x, y = to.y - own.y;
                    // Distances count as such and not as squares, or those of cliffs would outweigh all others.
                    const double weight = 1 / std::max(std::hypot(x, y), exact);
                    sum += weight * (x * one->slope.x + y * one->slope.y);
                    weights += weight * (one->slope.x * one->slope.x + one->slope.y * one->slope.y);
                }
            }
            if (weights > 0) levels[i] += sum / weights;
        }
    return levels;
}

}  // namespace vexa
