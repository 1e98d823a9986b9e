#include "color/points/side_light.h"

#include "statistics/band_statistics.h"

#include <Eigen/Cholesky>

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <tuple>

namespace vexa {
namespace {

// Brightness of an image relative to the others, at its centre.
struct Level {
    ImagePosition image;
    double brightness = 0;
};

// A step between two parts of the images, as between two days. Light may come from another side behind it.
struct Step {
    Eigen::Index axis = 0;
    double place = INFINITY;  // no image lies behind it
    bool isBefore(const Eigen::Vector2d& position) const { return position[axis] > place; }
    // Along the axis from the step, across it from the middle of all images; zero before the step.
    Eigen::Vector2d offsetOf(const Eigen::Vector2d& position) const {
        Eigen::Vector2d offset(0, 0);
        if (isBefore(position)) {
            offset = position;
            offset[axis] -= place;
        }
        return offset;
    }
};

// What the levels may depend on: light along both axes, the recorded exposure, the height of a step, and the difference
// of the light behind it.
using Causes = Eigen::Vector<double, 6>;

struct ImageLight {
    Eigen::Vector2d slope{0, 0};
    // What light adds to the image's level, because the bright side of each image meets the dark side of the next one.
    double level = 0;
};

struct Explanation {
    Step step;
    Eigen::Vector2d light, difference;
    double logProbability;
    ImageLight lightAt(const Eigen::Vector2d& position) const {
        return {step.isBefore(position) ? light + difference : light,
                -light.dot(position) - difference.dot(step.offsetOf(position))};
    }
};

// Two images, or two rows of them, lie on a slope whatever their levels are, so these tell nothing about light. Returns 0
// for them, and 1 for places that are spread evenly. `places` ascend.
double shareBeyondTwoRows(std::span<const double> places) {
    std::vector<double> squaresBefore;
    Moments sum;
    for (const double place : places) {
        squaresBefore.push_back(sum.squares);
        sum.add(place, 1);
    }
    const double all = sum.squares;
    double least = all;  // sum of squares in two rows, each about its own mean
    sum = {};
    for (size_t i = places.size(); i-- > 0;) {
        sum.add(places[i], 1);
        least = std::min(least, squaresBefore[i] + sum.squares);
    }
    return all > 0 ? std::min(4 * least / all, 1.0) : 0;
}

// Explains the levels by linear regression with conjugate priors: without light, with the same light everywhere, and with
// other light behind the step. `usualLight` tells how strong light is along both axes, and `usualDifference` how much it
// changes at the step, as multiples of what exposures vary by.
void explain(const std::vector<Level>& levels, const Step& step, double probability, const Eigen::Vector2d& usualLight,
             const Eigen::Vector2d& usualDifference, std::vector<Explanation>& explanations) {
    // Exposures are assumed to vary by about 5 %. This assumption weighs as much as four images.
    constexpr double usualScatter = 0.05, knownImages = 4;
    // By how much brightness grows with the logarithm of recorded exposures.
    constexpr double usualTone = 0.5;
    // Multiples of what exposures vary by: a step between two days, the uncertainty of that growth, and light where there
    // is none.
    constexpr double usualStep = 3, toneSpread = 10, none = 1e-4;
    const auto count = static_cast<double>(levels.size());
    const auto causesOf = [&](const Level& one) {  // where light is stronger to the right, levels fall to the right
        const Eigen::Vector2d& position = one.image.middle;
        Causes causes;
        causes << -position, one.image.exposure, step.isBefore(position) ? 1 : 0, -step.offsetOf(position);
        return causes;
    };
    Causes meanCauses = Causes::Zero();
    double meanBrightness = 0;
    for (const Level& one : levels) {
        meanCauses += causesOf(one) / count;
        meanBrightness += one.brightness / count;
    }
    using Squares = Eigen::Matrix<double, 6, 6>;
    Squares squares = Squares::Zero();
    Causes products = Causes::Zero();
    double brightnessSquares = 0;
    for (const Level& one : levels) {
        const Causes causes = causesOf(one) - meanCauses;
        const double brightness = one.brightness - meanBrightness;
        squares += causes * causes.transpose();
        products += brightness * causes;
        brightnessSquares += brightness * brightness;
    }
    // Flights mostly take place at the same time of day, so other light behind a step is rare.
    const Eigen::Vector2d zero(0, 0);
    for (const auto& [share, light, difference] :
         {std::tuple(0.5, zero, zero), {0.4, usualLight, zero}, {0.1, usualLight, usualDifference}}) {
        Causes expected = Causes::Zero(), spreads;
        expected[2] = usualTone;
        spreads << light, toneSpread, usualStep, difference;
        const Causes weights = spreads.cwiseMax(none).cwiseAbs2().cwiseInverse();
        const Eigen::LDLT<Squares> normals(squares + Squares(weights.asDiagonal()));
        const Causes sums = products + weights.cwiseProduct(expected), found = normals.solve(sums);
        const double rest =
            std::max(brightnessSquares + expected.dot(weights.cwiseProduct(expected)) - found.dot(sums), 0.0) +
            knownImages * usualScatter * usualScatter;
        explanations.push_back(
            {step, found.head(2), found.tail(2),
             std::log(probability * share) + (weights.array().log().sum() - normals.vectorD().array().log().sum() -
                                              (count - 1 + knownImages) * std::log(rest)) /
                                                 2});
    }
}

// Positions between images where a step may lie. `places` ascend.
std::vector<double> cutsBetween(std::span<const double> places) {
    constexpr double leastGap = 0.01;
    constexpr size_t mostCuts = 32;
    std::vector<double> cuts, chosenCuts;
    for (size_t i = 0; i + 1 < places.size(); ++i)
        if (places[i + 1] - places[i] > leastGap) cuts.push_back((places[i] + places[i + 1]) / 2);
    const size_t count = std::min(cuts.size(), mostCuts);
    for (size_t i = 0; i < count; ++i) chosenCuts.push_back(cuts[i * cuts.size() / count]);
    return chosenCuts;
}

// For each image the mean of all explanations, weighted by their probability.
std::vector<ImageLight> likelyLight(const std::vector<Level>& levels) {
    constexpr double noStep = 0.5, usualStrength = 2;
    std::array<std::vector<double>, 2> places;  // along both axes
    Eigen::Vector2d usualLight;
    for (const Eigen::Index axis : {0, 1}) {
        std::vector<double>& own = places.at(static_cast<size_t>(axis));
        for (const Level& one : levels) own.push_back(one.image.middle[axis]);
        std::ranges::sort(own);
        usualLight[axis] = usualStrength * shareBeyondTwoRows(own);
    }
    std::vector<Explanation> explanations;
    explain(levels, {}, noStep, usualLight, usualLight, explanations);
    for (const Eigen::Index axis : {0, 1}) {
        const std::span<const double> own = places.at(static_cast<size_t>(axis));
        const std::vector<double> cuts = cutsBetween(own);
        for (const double cut : cuts) {
            const auto countBefore = static_cast<size_t>(std::ranges::upper_bound(own, cut) - own.begin());
            Eigen::Vector2d usualDifference = usualLight;
            usualDifference[axis] = usualStrength * std::min(shareBeyondTwoRows(own.first(countBefore)),
                                                             shareBeyondTwoRows(own.subspan(countBefore)));
            explain(levels, {axis, cut}, (1 - noStep) / 2 / static_cast<double>(cuts.size()), usualLight,
                    usualDifference, explanations);
        }
    }
    const double best = std::ranges::max_element(explanations, {}, &Explanation::logProbability)->logProbability;
    double weights = 0;
    for (const Explanation& one : explanations) weights += std::exp(one.logProbability - best);
    std::vector<ImageLight> lights(levels.size());
    for (const Explanation& one : explanations) {
        const double weight = std::exp(one.logProbability - best) / weights;
        for (size_t i = 0; i < levels.size(); ++i) {
            const ImageLight light = one.lightAt(levels[i].image.middle);
            lights[i].slope += weight * light.slope;
            lights[i].level += weight * light.level;
        }
    }
    return lights;
}

std::vector<Eigen::Vector2d> slopesOf(const std::vector<ImageLight>& lights) {
    std::vector<Eigen::Vector2d> slopes;
    for (const ImageLight& light : lights) slopes.push_back(light.slope);
    return slopes;
}

// Finds the light of each image, after most of it (`known`) was removed.
std::vector<ImageLight> lightBeside(const std::vector<ImageLight>& known, std::vector<SharedPlace> points,
                                    const std::vector<int32_t>& groupOf, const std::vector<ImagePosition>& images,
                                    const std::function<void()>& ask) {
    removeLight(points, slopesOf(known));
    const std::vector<PointColors> colors = adjustColors(points, std::vector<bool>(images.size()), 1, groupOf, ask);
    std::vector<Moments> correctedValues(images.size());
    for (const SharedPlace& point : points)
        for (const ColorSight& sight : point)
            correctedValues[static_cast<size_t>(sight.image)].add(correctedValue(sight, colors), 1);
    std::vector<std::vector<size_t>> groups(images.size());
    for (size_t image = 0; image < images.size(); ++image)
        if (correctedValues[image].weight > 0) groups[static_cast<size_t>(groupOf[image])].push_back(image);
    std::vector<ImageLight> lights(images.size());
    for (const std::vector<size_t>& group : groups) {
        Eigen::Vector2d middle = Eigen::Vector2d::Zero();
        double brightness = 0;
        for (const size_t image : group) {
            const auto count = static_cast<double>(group.size());
            middle += images[image].middle / count;
            brightness += correctedValues[image].mean / count;
        }
        if (group.size() < 2 || !(brightness > 0)) continue;
        std::vector<Level> levels;  // as they would be if no light had been removed
        for (const size_t image : group)
            levels.push_back({{images[image].middle - middle, images[image].exposure},
                              colors[image][0] / brightness + known[image].level});
        const std::vector<ImageLight> groupLights = likelyLight(levels);
        for (size_t i = 0; i < group.size(); ++i) lights[group[i]] = groupLights[i];
    }
    return lights;
}

}  // namespace

std::vector<Eigen::Vector2d> findLight(std::vector<SharedPlace> points, const std::vector<bool>& isFixed,
                                       const std::vector<ImagePosition>& images, const std::function<void()>& ask) {
    std::vector<ImageLight> lights(images.size());
    for (SharedPlace& point : points) {
        std::erase_if(point, [&](const ColorSight& sight) { return isFixed[static_cast<size_t>(sight.image)]; });
        // Temperatures and decibels don't grow in proportion to light.
        if (std::ranges::any_of(point, [](const ColorSight& sight) { return sight.value < 0; }))
            return slopesOf(lights);
    }
    const std::vector<int32_t> groupOf = connectedImages(points, images.size());
    // Strong light distorts the levels from which it is found. Without most of it they are exact.
    constexpr int rounds = 2;
    for (int round = 0; round < rounds; ++round) lights = lightBeside(lights, points, groupOf, images, ask);
    return slopesOf(lights);
}

void removeLight(std::vector<SharedPlace>& points, const std::vector<Eigen::Vector2d>& light) {
    constexpr double leastLight = 0.2;  // at the dark end of an image
    for (SharedPlace& point : points)
        for (ColorSight& sight : point)
            sight.value /= std::max(1 + light[static_cast<size_t>(sight.image)].dot(Eigen::Vector2d(sight.x, sight.y)),
                                    leastLight);
}

}  // namespace vexa
