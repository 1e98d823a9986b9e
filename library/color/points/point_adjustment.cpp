#include "color/points/point_adjustment.h"

#include "color/points/point_equations.h"
#include "color/points/steady_drift.h"
#include "platform/core/disjoint_sets.h"
#include "statistics/band_statistics.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace vexa {

std::vector<int32_t> connectedImages(const std::vector<SharedPlace>& points, size_t images) {
    DisjointSets groups(images);
    for (const SharedPlace& point : points)
        for (const ColorSight& sight : point) groups.join(sight.image, point[0].image);
    return groups.numbers();
}

std::optional<double> settledAt(const SharedPlace& point, const std::vector<bool>& isFixed) {
    double sum = 0, count = 0;
    for (const ColorSight& sight : point)
        if (isFixed[static_cast<size_t>(sight.image)]) {
            sum += sight.value;
            ++count;
        }
    return count > 0 ? std::optional(sum / count) : std::nullopt;
}

PointColors termsOf(const ColorSight& sight, Eigen::Index count) {
    const double x = sight.x, y = sight.y;
    PointColors terms(11);
    terms << 1, x, y, x * x, y * y, x * y, x * x * x, y * y * y, x * x * y, x * y * y, 0;
    if (count == 2 || count == 4 || count == 7 || count == 9 || count == 11) terms[count - 1] = sight.value;
    return terms.head(count);
}

std::vector<PointColors> adjustColors(const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed,
                                      Eigen::Index terms, const std::vector<int32_t>& groups,
                                      const std::function<void()>& ask) {
    PointEquations equations(isFixed, terms, groups);
    equations.add(points, ask);
    equations.addConstraints();
    return equations.solve(ask);
}

namespace {

// The factor that gives each image the brightness of the others. It is 1 for all images if there are negative values, such
// as temperatures and decibels, since these don't grow in proportion to light.
std::vector<double> adjustBrightness(const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed,
                                     const std::vector<int32_t>& groups, const std::function<void()>& ask) {
    const std::vector<PointColors> colors = adjustColors(points, isFixed, 3, groups, ask);
    std::vector<double> shown(isFixed.size()), corrected(isFixed.size()), gains(isFixed.size(), 1);
    for (const SharedPlace& point : points)
        for (const ColorSight& sight : point) {
            if (sight.value < 0) return gains;
            shown[static_cast<size_t>(sight.image)] += sight.value;
            corrected[static_cast<size_t>(sight.image)] += correctedValue(sight, colors);
        }
    for (size_t image = 0; image < gains.size(); ++image)
        if (shown[image] > 0 && corrected[image] > 0) gains[image] = corrected[image] / shown[image];
    return gains;
}

}  // namespace

std::vector<double> adjustContrast(std::vector<SharedPlace> points, const std::vector<Eigen::Vector2d>& middles,
                                   const std::vector<bool>& isFixed, const std::vector<int32_t>& groups,
                                   const std::function<void()>& ask) {
    // bench/colors.py tells which mosaics a change of the numbers in here makes worse.
    static constexpr double leastPlaces = 15, mostGain = 3;
    struct Pair {
        Moments firstValues, secondValues;
        Covariance common;
        void add(double a, double b) { firstValues.add(a, 1), secondValues.add(b, 1), common.add(a, b); }
        // The logarithm of the second image's contrast relative to the first, as far as both show the same pattern. On water,
        // snow or a single crop they vary by noise and light only, and trees look other from each side: such images count as
        // equal. So do those of which one shows clipped snow.
        double difference() const {
            const double alike = common.value * common.pairs;
            if (alike <= 0) return 0;
            return std::pow(alike * alike / (firstValues.squares * secondValues.squares), 5) *
                   std::log(secondValues.squares / firstValues.squares) / 2;
        }
    };
    // A longer exposure adds contrast in proportion to brightness. So images are compared at equal brightness, where only
    // other causes make a difference, such as haze.
    std::vector<double> gains = adjustBrightness(points, isFixed, groups, ask);
    std::map<std::pair<int32_t, int32_t>, Pair> pairs;
    std::vector<int32_t> seeing, visibleImages;
    std::vector<Pair*> touchedPairs;
    for (SharedPlace& point : points) {
        visibleImages.clear();
        for (ColorSight& sight : point) {
            visibleImages.push_back(sight.image);
            sight.value *= gains[static_cast<size_t>(sight.image)];
        }
        if (visibleImages != seeing) {
            seeing = visibleImages;
            touchedPairs.clear();
            for (size_t i = 0; i < visibleImages.size(); ++i)
                for (size_t k = 0; k < i; ++k) touchedPairs.push_back(&pairs[{visibleImages[i], visibleImages[k]}]);
        }
        size_t next = 0;
        for (size_t i = 0; i < point.size(); ++i)
            for (size_t k = 0; k < i; ++k) touchedPairs[next++]->add(point[i].value, point[k].value);
    }
    // Adjusts the logarithms of the contrasts like colours.
    std::vector<SharedPlace> spreads;
    for (const auto& [images, pair] : pairs)
        if (pair.common.pairs >= leastPlaces)
            spreads.push_back({{images.first, 0, 0, 0}, {images.second, 0, 0, pair.difference()}});
    std::vector<double> contrasts;
    for (const PointColors& excess : adjustColors(spreads, isFixed, 1, groups)) contrasts.push_back(excess[0]);
    removeDrift(contrasts, middles, groups, isFixed);
    for (size_t image = 0; image < gains.size(); ++image)
        gains[image] = std::clamp(gains[image] * std::exp(-contrasts[image]), 1 / mostGain, mostGain);
    return gains;
}

std::vector<PointColors> adjustWithContrast(std::vector<SharedPlace> points, const std::vector<double>& gains,
                                            const std::vector<bool>& isFixed, const std::vector<int32_t>& groups,
                                            const std::function<void()>& ask) {
    std::vector<Moments> shownValues(gains.size());
    for (const SharedPlace& point : points)
        for (const ColorSight& sight : point) shownValues[static_cast<size_t>(sight.image)].add(sight.value, 1);
    for (SharedPlace& point : points)
        for (ColorSight& sight : point) {
            const auto image = static_cast<size_t>(sight.image);
            sight.value = shownValues[image].mean + (sight.value - shownValues[image].mean) * gains[image];
        }
    std::vector<PointColors> colors = adjustColors(points, isFixed, 3, groups, ask);
    for (size_t image = 0; image < colors.size(); ++image) {
        const double share = 1 - gains[image];
        colors[image].conservativeResize(4);
        colors[image][0] -= share * shownValues[image].mean;
        colors[image][3] = share;
    }
    return colors;
}

double correctedValue(const ColorSight& sight, const std::vector<PointColors>& colors) {
    const PointColors& own = colors[static_cast<size_t>(sight.image)];
    return sight.value - own.dot(termsOf(sight, own.size()));
}

double targetOf(const SharedPlace& point, const std::vector<PointColors>& colors, const std::vector<bool>& isFixed) {
    if (const auto known = settledAt(point, isFixed)) return *known;
    double sum = 0;
    for (const ColorSight& sight : point) sum += correctedValue(sight, colors);
    return sum / static_cast<double>(point.size());
}

}  // namespace vexa
