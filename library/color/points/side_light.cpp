#include "color/points/side_light.h"

#include "statistics/band_statistics.h"

#include <Eigen/Eigenvalues>

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// What is left of their squares when they are cut into two groups.
double squaresOfGroups(std::vector<double> values) {
    std::ranges::sort(values);
    std::vector<double> below;
    Moments sum;
    for (const double value : values) sum.add(value, 1), below.push_back(sum.squares);
    double least = sum.squares;
    sum = {};
    for (size_t i = values.size(); i-- > 1;) sum.add(values[i], 1), least = std::min(least, below[i - 1] + sum.squares);
    return least;
}

}  // namespace

// A climb over many images is the light; between two, or two rows of them, it is exposures. So the slope is held the less, the more
// places images have along it; and then so much more that it takes only its share of the climb.
Eigen::Matrix2d holdOfLight(const std::vector<Eigen::Vector2d>& middles, double share, double most) {
    constexpr double exposuresBesideLight = 0.25, leastShare = 0.01;
    const auto count = static_cast<double>(middles.size());
    Eigen::Vector2d mean = Eigen::Vector2d::Zero();
    for (const Eigen::Vector2d& one : middles) mean += one / count;
    Eigen::Matrix2d spread = Eigen::Matrix2d::Zero(), hold = spread;
    for (const Eigen::Vector2d& one : middles) spread += (one - mean) * (one - mean).transpose();
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix2d> axes(spread);
    for (const Eigen::Index axis : {0, 1}) {
        const Eigen::Vector2d along = axes.eigenvectors().col(axis);
        std::vector<double> places;
        for (const Eigen::Vector2d& one : middles) places.push_back(along.dot(one - mean));
        const double climb = std::max(axes.eigenvalues()[axis], 0.0) / count, told = squaresOfGroups(places);
        const double held = told > 0 ? std::min(most, exposuresBesideLight * climb / told) : most;
        hold += ((held + climb) / std::max(share, leastShare) - climb) * along * along.transpose();
    }
    return hold;
}

double shareOfLight(const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed,
                    const std::vector<Eigen::Vector2d>& middles, bool isFlight, const std::function<void()>& ask) {
    constexpr double unknowns = 3;  // a level, and slopes along both sides
    // So many times more than by chance levels have to climb before half of it is light.
    const double wanted = isFlight ? 1 : 12;
    const std::vector<PointColors> colors = adjustColors(points, isFixed, 3, {middles}, ask);
    Moments levels, climb;
    Eigen::Vector2d slope = Eigen::Vector2d::Zero();
    for (const PointColors& one : colors)
        if (!one.isZero()) levels.add(one[0], 1), slope += one.tail(2);
    if (levels.weight <= unknowns) return isFlight ? 1 : 0;
    for (size_t image = 0; image < colors.size(); ++image)
        if (!colors[image].isZero()) climb.add(slope.dot(middles[image]) / levels.weight, 1);
    // Levels without any order lie near some slope, too, and climb along it by that much on average.
    const double byChance = levels.squares / (levels.weight - unknowns);
    return climb.squares > 0 ? 1 / (1 + std::pow(wanted * byChance / climb.squares, 2)) : 0;
}

}  // namespace vexa
