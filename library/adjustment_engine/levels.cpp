#include "adjustment_engine/levels.h"

#include "adjustment_engine/lens_slopes.h"
#include "platform/core/median.h"

#include <Eigen/LU>

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// The place where an image shows a point when its level is the point's own height, and how far the place moves for each
// unit that the level is higher.
struct Shown {
    Coord position{}, slope{};
    double height = 0, exact = 0;  // height of the point; distances below `exact` count as 0
};

std::optional<Shown> shownBy(const Block& block, const Sight& sight) {
    const BlockImage& image = block.images[static_cast<size_t>(sight.image)];
    const Vector3& point = block.points[static_cast<size_t>(sight.point)];
    if (!sight.isUsed || !block.missedBy(sight)) return std::nullopt;
    Shown groundPoint{.position = {point[0], point[1]}, .height = point[2]};
    if (image.sensor) {
        const SightSlopes slopes(block, sight, point);
        const Eigen::Matrix2d toGround = slopes.byPlace.leftCols<2>().inverse();
        const Eigen::Vector2d slope = -toGround * slopes.byPlace.col(2);
        groundPoint.slope = {slope[0], slope[1]};
        groundPoint.exact = toGround.norm();
    } else {
        const double up = point[2] - image.centre[2];
        groundPoint.slope = {(point[0] - image.centre[0]) / up, (point[1] - image.centre[1]) / up};
        groundPoint.exact = 1e-3 * std::fabs(up);
    }
    if (!(std::hypot(groundPoint.slope.x, groundPoint.slope.y) < 3)) return std::nullopt;  // near the horizon
    return groundPoint;
}

}  // namespace

std::vector<double> levelsOf(const Block& block) {
    const Grouping ofPoint(block.sights, block.points.size(), [](const Sight&sight) { return sight.point; }),
        ofImage(block.sights, block.images.size(), [](const Sight&sight) { return sight.image; });
    std::vector<std::optional<Shown>> groundPoints(block.sights.size());
    for (size_t s = 0; s < groundPoints.size(); ++s) groundPoints[s] = shownBy(block, block.sights[s]);

    std::vector<double> levels(block.images.size(), NAN), heights;
    for (size_t i = 0; i < levels.size(); ++i) {
        heights.clear();
        for (const int32_t s : ofImage.of(i))
            if (const auto& one = groundPoints[static_cast<size_t>(s)]) heights.push_back(one->height);
        if (heights.empty()) continue;
        levels[i] = upperMedian(heights);
    }
    // Improves the levels in rounds: each level moves so that its image shows points nearer to where others show them.
    const auto placeOf = [&](int32_t s) {
        const Shown& one = *groundPoints[static_cast<size_t>(s)];
        const double up = levels[static_cast<size_t>(block.sights[static_cast<size_t>(s)].image)] - one.height;
        return Coord{one.position.x + up * one.slope.x, one.position.y + up * one.slope.y};
    };
    for (int round = 0; round < 10; ++round)
        for (size_t i = 0; i < levels.size(); ++i) {
            double sum = 0, weights = 0;
            for (const int32_t s : ofImage.of(i)) {
                const auto& groundPoint = groundPoints[static_cast<size_t>(s)];
                if (!groundPoint) continue;
                const Coord own = placeOf(s);
                for (const int32_t other :
                     ofPoint.of(static_cast<size_t>(block.sights[static_cast<size_t>(s)].point))) {
                    if (other == s || !groundPoints[static_cast<size_t>(other)]) continue;
                    const Coord to = placeOf(other);
                    const double x = to.x - own.x, y = to.y - own.y;
                    // Distances count as such and not as squares (IRLS), or those at cliffs would outweigh all others.
                    const double weight = 1 / std::max(std::hypot(x, y), groundPoint->exact);
                    sum += weight * (x * groundPoint->slope.x + y * groundPoint->slope.y);
                    weights += weight * (groundPoint->slope.x * groundPoint->slope.x +
                                         groundPoint->slope.y * groundPoint->slope.y);
                }
            }
            if (weights > 0) levels[i] += sum / weights;
        }
    return levels;
}

}  // namespace vexa
