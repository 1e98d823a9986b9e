#include "color/points/side_light.h"

#include "statistics/band_statistics.h"

#include <Eigen/Cholesky>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>

namespace vexa {
namespace {

// Brightness of an image relative to the others, at its centre.
struct Level {
    ImagePosition image;
    double brightness = 0;
};

// What the levels may depend on: light along both axes, the recorded exposure, and a step between two parts of the
// images, as between two days.
using Causes = Eigen::Vector4d;

struct Explanation {
    Eigen::Vector2d light;
    double logProbability;
};

// Two images, or two rows of them, lie on a slope whatever their levels are, so these tell nothing about light. Returns 0
// for them, and 1 for places that are spread evenly.
double shareBeyondTwoRows(std::vector<double> places) {
    std::ranges::sort(places);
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

// Explains the levels by linear regression with conjugate priors: once without light, and once with it. `isBehind` tells
// which images lie behind the step, and `usualLight` how strong light is along both axes, as a multiple of what exposures
// vary by.
template<class IsBehind>
void explain(const std::vector<Level>& levels, IsBehind&& isBehind, double probability,
             const Eigen::Vector2d& usualLight, std::vector<Explanation>& explanations) {
    // Exposures are assumed to vary by about 5 %. This assumption weighs as much as four images.
    constexpr double usualScatter = 0.05, knownImages = 4;
    // By how much brightness grows with the logarithm of recorded exposures.
    constexpr double usualTone = 0.5;
    // Multiples of what exposures vary by: a step between two days, the uncertainty of that growth, and light where there
    // is none.
    constexpr double usualStep = 3, toneSpread = 10, none = 1e-4;
    const auto count = static_cast<double>(levels.size());
    const auto causesOf = [&](const Level& one) {  // where light is stronger to the right, levels fall to the right
        return Causes(-one.image.middle.x(), -one.image.middle.y(), one.image.exposure, isBehind(one) ? 1 : 0);
    };
    Causes meanCauses = Causes::Zero();
    double meanBrightness = 0;
    for (const Level& one : levels) {
        meanCauses += causesOf(one) / count;
        meanBrightness += one.brightness / count;
    }
    Eigen::Matrix4d squares = Eigen::Matrix4d::Zero();
    Causes products = Causes::Zero();
    double brightnessSquares = 0;
    for (const Level& one : levels) {
        const Causes causes = causesOf(one) - meanCauses;
        const double brightness = one.brightness - meanBrightness;
        squares += causes * causes.transpose();
        products += brightness * causes;
        brightnessSquares += brightness * brightness;
    }
    for (const bool isLit : {false, true}) {
        const Eigen::Vector2d light = isLit ? usualLight.cwiseMax(none) : Eigen::Vector2d(none, none);
        const Causes expected(0, 0, usualTone, 0),
            weights = Causes(light.x(), light.y(), toneSpread, usualStep).cwiseAbs2().cwiseInverse();
        const Eigen::LDLT<Eigen::Matrix4d> normals(squares + Eigen::Matrix4d(weights.asDiagonal()));
        const Causes sums = products + weights.cwiseProduct(expected), found = normals.solve(sums);
        const double rest =
            std::max(brightnessSquares + expected.dot(weights.cwiseProduct(expected)) - found.dot(sums), 0.0) +
            knownImages * usualScatter * usualScatter;
        explanations.push_back({found.head(2), std::log(probability) + (weights.array().log().sum() -
                                                                        normals.vectorD().array().log().sum() -
                                                                        (count - 1 + knownImages) * std::log(rest)) /
                                                                           2});
    }
}

// Positions between images where a step may lie.
std::vector<double> cutsBetween(std::vector<double> places) {
    constexpr double leastGap = 0.01;
    constexpr size_t mostCuts = 32;
    std::ranges::sort(places);
    std::vector<double> cuts, chosenCuts;
    for (size_t i = 0; i + 1 < places.size(); ++i)
        if (places[i + 1] - places[i] > leastGap) cuts.push_back((places[i] + places[i + 1]) / 2);
    const size_t count = std::min(cuts.size(), mostCuts);
    for (size_t i = 0; i < count; ++i) chosenCuts.push_back(cuts[i * cuts.size() / count]);
    return chosenCuts;
}

// The mean of all explanations, weighted by their probability.
Eigen::Vector2d likelyLight(const std::vector<Level>& levels) {
    constexpr double noStep = 0.5, usualLight = 2;
    std::array<std::vector<double>, 2> places;  // along both axes
    Eigen::Vector2d light;
    for (const Eigen::Index axis : {0, 1}) {
        std::vector<double>& own = places.at(static_cast<size_t>(axis));
        for (const Level& one : levels) own.push_back(one.image.middle[axis]);
        light[axis] = usualLight * shareBeyondTwoRows(own);
    }
    std::vector<Explanation> explanations;
    explain(
        levels, [](const Level&) { return false; }, noStep, light, explanations);
    for (const Eigen::Index axis : {0, 1}) {
        const std::vector<double> cuts = cutsBetween(places.at(static_cast<size_t>(axis)));
        for (const double cut : cuts)
            explain(
                levels, [&](const Level& one) { return one.image.middle[axis] > cut; },
                (1 - noStep) / 2 / static_cast<double>(cuts.size()), light, explanations);
    }
    const double best = std::ranges::max_element(explanations, {}, &Explanation::logProbability)->logProbability;
    Eigen::Vector2d sum = Eigen::Vector2d::Zero();
    double weights = 0;
    for (const Explanation& one : explanations) {
        const double weight = std::exp(one.logProbability - best);
        sum += weight * one.light;
        weights += weight;
    }
    return sum / weights;
}

// Numbers the flights to which the images belong, by the time of day: the sun moves on while no photo is taken for long.
// Images without a time belong to the only flight, or else count as one of their own.
std::vector<size_t> flightsOf(const std::vector<ImagePosition>& images) {
    constexpr double longestBreak = 2.0 / 24;
    std::vector<double> times, lastTimes;  // of all images, and of each flight but the last
    for (const ImagePosition& image : images)
        if (std::isfinite(image.timeOfDay)) times.push_back(image.timeOfDay);
    std::ranges::sort(times);
    for (size_t i = 0; i + 1 < times.size(); ++i)
        if (times[i + 1] - times[i] > longestBreak) lastTimes.push_back(times[i]);
    // Dates are in universal time, so a flight may go on past midnight.
    const bool passesMidnight = !times.empty() && times.front() + 1 - times.back() <= longestBreak;
    const size_t last = lastTimes.size();
    std::vector<size_t> flights;
    for (const ImagePosition& image : images) {
        const auto flight =
            static_cast<size_t>(std::ranges::lower_bound(lastTimes, image.timeOfDay) - lastTimes.begin());
        if (!std::isfinite(image.timeOfDay)) flights.push_back(last > 0 ? last + 1 : 0);
        else flights.push_back(passesMidnight && flight == last ? 0 : flight);
    }
    return flights;
}

// Finds the light of each flight in each group of images, after most of it (`known`) was removed. It is `usual` unless the
// levels tell otherwise.
std::vector<Eigen::Vector2d> lightBeside(const std::vector<Eigen::Vector2d>& known,
                                         const std::vector<Eigen::Vector2d>& usual, std::vector<SharedPlace> points,
                                         const std::vector<int32_t>& groupOf, const std::vector<ImagePosition>& images,
                                         const std::vector<size_t>& flights, const std::function<void()>& ask) {
    removeLight(points, known);
    const std::vector<PointColors> colors = adjustColors(points, std::vector<bool>(images.size()), 3, groupOf, ask);
    std::vector<Moments> correctedValues(images.size());
    for (const SharedPlace& point : points)
        for (const ColorSight& sight : point)
            correctedValues[static_cast<size_t>(sight.image)].add(correctedValue(sight, colors), 1);
    std::vector<std::vector<size_t>> groups(images.size());
    for (size_t image = 0; image < images.size(); ++image)
        if (correctedValues[image].weight > 0) groups[static_cast<size_t>(groupOf[image])].push_back(image);
    std::vector<Eigen::Vector2d> light = usual;
    for (const std::vector<size_t>& group : groups) {
        // The adjustment keeps the mean of the whole group, but may make one flight darker than another.
        double brightness = 0;
        std::map<size_t, std::vector<size_t>> imagesByFlight;
        for (const size_t image : group) {
            brightness += correctedValues[image].mean / static_cast<double>(group.size());
            imagesByFlight[flights[image]].push_back(image);
        }
        if (!(brightness > 0)) continue;
        for (const auto& [flight, flightImages] : imagesByFlight) {
            if (flightImages.size() < 2) continue;
            Eigen::Vector2d middle = Eigen::Vector2d::Zero(), slope = middle;
            for (const size_t image : flightImages) {
                const auto count = static_cast<double>(flightImages.size());
                middle += images[image].middle / count;
                slope += colors[image].tail(2) / count;
            }
            // The levels that the images would have if only the usual light had been removed, and none explained by the
            // adjustment.
            const Eigen::Vector2d expected = usual[flightImages[0]],
                                  removed = known[flightImages[0]] - expected + slope / brightness;
            std::vector<Level> levels;
            for (const size_t image : flightImages) {
                const Eigen::Vector2d place = images[image].middle - middle;
                levels.push_back({{place, images[image].exposure}, colors[image][0] / brightness - removed.dot(place)});
            }
            const Eigen::Vector2d found = expected + likelyLight(levels);
            for (const size_t image : flightImages) light[image] = found;
        }
    }
    return light;
}

}  // namespace

std::vector<Eigen::Vector2d> findLight(std::vector<SharedPlace> points, const std::vector<bool>& isFixed,
                                       const std::vector<ImagePosition>& images, const std::function<void()>& ask) {
    const std::vector<Eigen::Vector2d> none(images.size(), Eigen::Vector2d::Zero());
    for (SharedPlace& point : points) {
        std::erase_if(point, [&](const ColorSight& sight) { return isFixed[static_cast<size_t>(sight.image)]; });
        // Temperatures and decibels don't grow in proportion to light.
        if (std::ranges::any_of(point, [](const ColorSight& sight) { return sight.value < 0; })) return none;
    }
    const std::vector<int32_t> groupOf = connectedImages(points, images.size());
    // Strong light distorts the levels from which it is found. Without most of it they are exact.
    constexpr int rounds = 2;
    const std::vector<size_t> flights = flightsOf(images), oneFlight(images.size());
    std::vector<Eigen::Vector2d> commonLight = none;
    for (int round = 0; round < rounds; ++round)
        commonLight = lightBeside(commonLight, none, points, groupOf, images, oneFlight, ask);
    if (std::ranges::adjacent_find(flights, std::not_equal_to()) == flights.end()) return commonLight;
    // A part of a block may have too few rows to tell its light, so each flight has the common light unless its levels
    // tell otherwise.
    std::vector<Eigen::Vector2d> light = commonLight;
    for (int round = 0; round < rounds; ++round)
        light = lightBeside(light, commonLight, points, groupOf, images, flights, ask);
    return light;
}

void removeLight(std::vector<SharedPlace>& points, const std::vector<Eigen::Vector2d>& light) {
    constexpr double leastLight = 0.2;  // at the dark end of an image
    for (SharedPlace& point : points)
        for (ColorSight& sight : point)
            sight.value /= std::max(1 + light[static_cast<size_t>(sight.image)].dot(Eigen::Vector2d(sight.x, sight.y)),
                                    leastLight);
}

}  // namespace vexa
