#include "color/points/side_light.h"

#include "statistics/band_statistics.h"

#include <Eigen/Eigenvalues>

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// The smallest sum of squared deviations that remains when the values are split into two groups, each about its own
// mean.
double squaresOfGroups(std::vector<double> values) {
    std::ranges::sort(values);
    std::vector<double> squaresBelow;
    Moments sum;
    for (const double value : values) {
        sum.add(value, 1);
        squaresBelow.push_back(sum.squares);
    }
    double minSquareSum = sum.squares;
    sum = {};
    for (size_t i = values.size(); i-- > 1;) {
        sum.add(values[i], 1);
        minSquareSum = std::min(minSquareSum, squaresBelow[i - 1] + sum.squares);
    }
    return minSquareSum;
}

// Brightness of an image relative to the others: at its centre, and as predicted there from the common slope of all
// images.
struct Level {
    double level, lit;
};

// A step in brightness along the common slope, as between two days of a flight, in addition to light from one side.
struct Step {
    double remainder,
        part = 0;  // sum of squares that remains, and the part of the slope that is still explained by light
};
Step stepIn(std::vector<Level> levels) {
    const double middleLight = levels[levels.size() / 2].lit;  // subtracted for precision, as map coordinates are large
    struct Sums {
        double count = 0, levelSum = 0, lit = 0, products = 0, squares = 0, litSquares = 0;
        void add(const Level& one, double by) {
            count += by;
            levelSum += by * one.level;
            lit += by * one.lit;
            products += by * one.level * one.lit;
            squares += by * one.level * one.level;
            litSquares += by * one.lit * one.lit;
        }
    } sumsBefore, sumsBehind;
    std::ranges::sort(levels, {}, &Level::lit);
    for (Level& one : levels) {
        one.lit -= middleLight;
        sumsBehind.add(one, 1);
    }
    Step bestStep{sumsBehind.squares - sumsBehind.levelSum * sumsBehind.levelSum / sumsBehind.count};
    for (size_t i = 0; i + 1 < levels.size(); ++i) {
        sumsBefore.add(levels[i], 1);
        sumsBehind.add(levels[i], -1);
        double products = 0, squares = 0, litSquares = 0;  // within both sides of the step, about their means
        for (const Sums& side : {sumsBefore, sumsBehind}) {
            products += side.products - side.levelSum * side.lit / side.count;
            squares += side.squares - side.levelSum * side.levelSum / side.count;
            litSquares += side.litSquares - side.lit * side.lit / side.count;
        }
        const double part = litSquares > 0 ? products / litSquares : 0;
        if (const double rest = std::max(squares - part * products, 0.0); rest < bestStep.remainder)
            bestStep = {rest, part};
    }
    return bestStep;
}

double shareOfLight(const std::vector<Level>& levels, bool isFlight) {
    constexpr double unknowns = 3, ofStep = 2;  // a level and the slopes along both axes; position and height of a step
    // How many times larger than by chance the rise must be for half of it to count as light.
    const double neededRatio = isFlight ? 1.5 : 12;
    const auto count = static_cast<double>(levels.size());
    if (count <= unknowns) return isFlight ? 1 : 0;
    Moments levelMoments, lit;
    for (const Level& one : levels) {
        levelMoments.add(one.level, 1);
        lit.add(one.lit, 1);
    }
    // Random levels also fit some slope, and rise along it by this much on average.
    double byChance = levelMoments.squares / (count - unknowns), part = 1;
    // A step counts only if it explains more than two additional unknowns always do.
    if (const Step step = stepIn(levels);
        count > unknowns + ofStep && step.remainder < levelMoments.squares * std::pow(count, -ofStep / count)) {
        byChance = step.remainder / (count - unknowns - ofStep);
        part = std::clamp(1 - step.part, 0.0, 1.0);
    }
    const double climb = part * part * lit.squares;
    return climb > 0 ? part / (1 + std::pow(neededRatio * byChance / climb, 2)) : 0;
}

// The factor between recorded exposure and brightness in a group of images.
double brightnessPerExposure(const std::vector<PointColors>& colors, const std::vector<size_t>& group,
                             const SideLight& light) {
    double products = 0, exposureSquares = 0;
    for (const size_t image : group) {
        const double exposure = light.exposureOf(image);
        products += exposure * colors[image][0];
        exposureSquares += exposure * exposure + roundingOfExposures;
    }
    return exposureSquares > 0 ? products / exposureSquares : 0;
}

// Drops the recorded exposures of a group whose photos hardly show them in their brightness. False: nothing was
// dropped.
bool dropMeaninglessExposures(const std::vector<SharedPlace>& points, const std::vector<PointColors>& colors,
                              const std::vector<std::vector<size_t>>& groups, SideLight& light) {
    constexpr double leastTone = 0.2;  // of the mean brightness
    if (light.exposures.empty()) return false;
    std::vector<Moments> shownValues(groups.size());
    for (const SharedPlace& point : points)
        for (const ColorSight& sight : point)
            shownValues[static_cast<size_t>(light.groupOf(static_cast<size_t>(sight.image)))].add(sight.value, 1);
    bool forgets = false;
    for (size_t i = 0; i < groups.size(); ++i) {
        if (brightnessPerExposure(colors, groups[i], light) > leastTone * shownValues[i].mean) continue;
        for (const size_t image : groups[i]) {
            forgets = forgets || light.exposures[image] != 0;
            light.exposures[image] = 0;
        }
    }
    return forgets;
}

}  // namespace

// A rise over many images is light; a rise between two images, or two rows of them, is a difference in exposure. So the
// more positions the images have along the common slope, the weaker is the constraint that keeps the slope small. It
// stays strong enough to leave the slope only the light's share of the rise.
Eigen::Matrix2d holdOfLight(const std::vector<Eigen::Vector2d>& middles, double share, double maxWeight) {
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
        const double held = told > 0 ? std::min(maxWeight, exposuresBesideLight * climb / told) : maxWeight;
        hold += ((held + climb) / std::max(share, leastShare) - climb) * along * along.transpose();
    }
    return hold;
}

SideLight findLight(const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed, SideLight light,
                    bool isFlight, const std::function<void()>& ask) {
    std::vector<PointColors> colors = adjustColors(points, isFixed, 3, light, ask);
    std::vector<std::vector<size_t>> groups(static_cast<size_t>(light.count()));
    for (size_t image = 0; image < colors.size(); ++image)
        if (!colors[image].isZero()) groups[static_cast<size_t>(light.groupOf(image))].push_back(image);
    if (dropMeaninglessExposures(points, colors, groups, light)) colors = adjustColors(points, isFixed, 3, light, ask);
    for (const std::vector<size_t>& group : groups) {
        Eigen::Vector2d slope = Eigen::Vector2d::Zero();
        for (const size_t image : group) slope += colors[image].tail(2) / static_cast<double>(group.size());
        const double tone = brightnessPerExposure(colors, group, light);
        std::vector<Level> levels;
        for (const size_t image : group)
            levels.push_back({colors[image][0] - tone * light.exposureOf(image), slope.dot(light.middles[image])});
        light.shares.push_back(shareOfLight(levels, isFlight));
    }
    return light;
}

}  // namespace vexa
