#include "color/points/side_light.h"

#include "platform/core/median.h"
#include "statistics/band_statistics.h"

#include <Eigen/Cholesky>

#include <algorithm>
#include <array>
#include <cmath>
#include <initializer_list>
#include <numbers>

namespace vexa {
namespace {

// Light along both axes: as it is on average, and how it changes while the sun goes round in a day.
constexpr Eigen::Index kinds = 6;
using Light = Eigen::Vector<double, kinds>;
Eigen::Vector2d lightAt(double time, const Light& light) {
    const double hour = 2 * std::numbers::pi * time;
    Eigen::Vector2d sum = light.head(2);
    if (std::isfinite(time)) sum += std::cos(hour) * light.segment(2, 2) + std::sin(hour) * light.tail(2);
    return sum;
}

// What the levels are explained by: light, and how brightness grows with the logarithm of the recorded exposure.
constexpr Eigen::Index causes = kinds + 1;
using Causes = Eigen::Vector<double, causes>;
using CauseSquares = Eigen::Matrix<double, causes, causes>;

// The levels of the images relative to each other, and the ground's brightness in each image, as fractions of the
// ground's brightness in the whole group of images.
struct Look {
    Eigen::VectorXd levels, ground;
};

Look lookOf(const std::vector<SharedPlace>& points, const std::vector<int32_t>& groupOf,
            const std::function<void()>& ask) {
    const std::vector<PointColors> colors = adjustColors(points, std::vector<bool>(groupOf.size()), 3, groupOf, ask);
    std::vector<Moments> imageValues(groupOf.size()), groupValues(groupOf.size());
    for (const SharedPlace& point : points)
        for (const ColorSight& sight : point)
            imageValues[static_cast<size_t>(sight.image)].add(correctedValue(sight, colors), 1);
    for (size_t image = 0; image < groupOf.size(); ++image)
        if (imageValues[image].weight > 0)
            groupValues[static_cast<size_t>(groupOf[image])].add(imageValues[image].mean, 1);
    const auto images = static_cast<Eigen::Index>(groupOf.size());
    Look look{Eigen::VectorXd::Zero(images), Eigen::VectorXd::Zero(images)};
    for (Eigen::Index image = 0; image < images; ++image) {
        const auto place = static_cast<size_t>(image);
        const double brightness = groupValues[static_cast<size_t>(groupOf[place])].mean;
        if (!(brightness > 0)) continue;
        look.levels[image] = colors[place][0] / brightness;
        look.ground[image] = imageValues[place].mean / brightness;
    }
    return look;
}

// The logarithm of the probability of some values, as a function of their causes: constant + causes · sums - causes ·
// squares · causes / 2.
struct Likelihood {
    double constant;
    Causes sums;
    CauseSquares squares;
};

// How much values may vary together in near images, and the logarithm of its probability.
struct Shared {
    double variation, logProbability;
};

// Values vary by chance, and by a part that is alike in near images. How much they vary, and what `reaches` near means, is
// tried out. `values` has the values in the first column, then what each cause adds to them.
std::vector<Likelihood> likelihoods(const Eigen::MatrixXd& values, const Eigen::MatrixXd& distances,
                                    std::initializer_list<double> reaches, std::initializer_list<Shared> sharedParts) {
    const Eigen::Index count = values.rows();
    Eigen::MatrixXd columns(count, causes + 2);
    columns << values, Eigen::VectorXd::Ones(count);
    std::vector<Likelihood> found;
    for (const double reach : reaches)
        for (const Shared& shared : sharedParts)
            for (const double own : {0.003, 0.01, 0.03, 0.1}) {
                Eigen::MatrixXd covariance = shared.variation * shared.variation * (-distances / reach).array().exp();
                covariance.diagonal().array() += own * own;
                const Eigen::LLT<Eigen::MatrixXd> root(covariance);
                const Eigen::MatrixXd white = root.matrixL().solve(columns);
                Eigen::MatrixXd squares = white.transpose() * white;
                // The mean is unknown.
                const Eigen::VectorXd mean = squares.col(causes + 1);
                squares -= mean * mean.transpose() / mean[causes + 1];
                found.push_back({shared.logProbability - squares(0, 0) / 2 -
                                     root.matrixLLT().diagonal().array().log().sum() - std::log(mean[causes + 1]) / 2,
                                 squares.block<causes, 1>(1, 0), squares.block<causes, causes>(1, 1)});
            }
    return found;
}

// The mean of all explanations, weighted by their probability.
Causes likelyCauses(const std::vector<Likelihood>& ofLevels, const std::vector<Likelihood>& ofGround) {
    // Brightness grows about with the square root of recorded exposures.
    constexpr double usualTone = 0.5, toneSpread = 0.5;
    // How strong light may be, and how probable that is.
    constexpr std::array<std::pair<double, double>, 4> usualLight{{{1e-4, 0.7}, {0.01, 0.1}, {0.03, 0.1}, {0.1, 0.1}}};
    Causes sum = Causes::Zero();
    double weights = 0, best = -INFINITY;
    for (const auto& [strength, probability] : usualLight) {
        Causes precision = Causes::Constant(1 / (strength * strength)), expected = Causes::Zero();
        precision[kinds] = 1 / (toneSpread * toneSpread);
        expected[kinds] = usualTone * precision[kinds];
        for (const Likelihood& levels : ofLevels)
            for (const Likelihood& ground : ofGround) {
                const Eigen::LLT<CauseSquares> root(levels.squares + ground.squares +
                                                    CauseSquares(precision.asDiagonal()));
                const Causes sums = levels.sums + ground.sums + expected, found = root.solve(sums);
                const double fit = std::log(probability) + levels.constant + ground.constant + found.dot(sums) / 2 +
                                   precision.array().log().sum() / 2 - root.matrixLLT().diagonal().array().log().sum();
                if (fit > best) {
                    sum *= std::exp(best - fit), weights *= std::exp(best - fit);
                    best = fit;
                }
                sum += std::exp(fit - best) * found;
                weights += std::exp(fit - best);
            }
    }
    return sum / weights;
}

// Counts photos from the first one on, in the order in which they were taken. A break counts as the photos that would
// have been taken meanwhile.
std::vector<std::pair<double, size_t>> orderOf(const std::vector<size_t>& group,
                                               const std::vector<ImagePosition>& images) {
    constexpr double second = 1.0 / 86400;
    std::vector<std::pair<double, size_t>> order;
    for (const size_t image : group)
        order.emplace_back(std::isfinite(images[image].time) ? images[image].time : INFINITY, image);
    std::ranges::stable_sort(order, {}, &std::pair<double, size_t>::first);
    std::vector<double> breaks;
    for (size_t i = 1; i < order.size(); ++i) {
        const double pause = order[i].first - order[i - 1].first;
        breaks.push_back(std::isfinite(pause) ? pause : 0);
    }
    std::vector<double> sorted = breaks;
    const double usual = std::max(upperMedian(sorted), second);
    double place = 0;
    for (size_t i = 0; i < order.size(); ++i) {
        if (i > 0) place += std::max(breaks[i - 1] / usual, 1.0);
        order[i].first = place;
    }
    return order;
}

// The light in a group of images. `levels` and `ground` have a row for each image of the mosaic: its own value, then what
// each cause adds to it.
Light likelyLight(const std::vector<size_t>& group, const std::vector<ImagePosition>& images,
                  const Eigen::MatrixXd& levels, const Eigen::MatrixXd& ground) {
    constexpr Eigen::Index mostRows = 200;  // of more images, several that were taken one after another count as one
    constexpr Eigen::Index columns = causes + 1;
    const auto count = static_cast<Eigen::Index>(group.size()), rows = std::min(count, mostRows);
    Eigen::MatrixXd all(count, 2 * columns + 3), own(rows, all.cols());
    Eigen::Index next = 0;
    for (const auto& [place, image] : orderOf(group, images)) {
        const auto row = static_cast<Eigen::Index>(image);
        all.row(next++) << levels.row(row), ground.row(row), images[image].middle.transpose(), place;
    }
    for (Eigen::Index row = 0; row < rows; ++row) {
        const Eigen::Index first = row * count / rows, end = (row + 1) * count / rows;
        own.row(row) = all.middleRows(first, end - first).colwise().mean();
    }
    const auto distances = [&](Eigen::Index column, Eigen::Index axes) {
        const Eigen::MatrixXd positions = own.middleCols(column, axes);
        Eigen::MatrixXd between(rows, rows);
        for (Eigen::Index i = 0; i < rows; ++i)
            between.col(i) = (positions.rowwise() - positions.row(i)).rowwise().norm();
        return between;
    };
    // Exposures seldom change much from strip to strip, while the ground may well be darker at one end. Cameras may set
    // them by the ground: then only what the levels are beyond that varies by itself.
    const Eigen::MatrixXd breaks = distances(2 * columns + 2, 1);
    std::vector<Likelihood> ofLevels;
    for (const auto& [automatic, logProbability] : {std::pair(0.0, 0.0), std::pair(0.5, -2.0), std::pair(1.0, -2.0)})
        for (Likelihood& one : likelihoods(own.leftCols(columns) + automatic * own.middleCols(columns, columns), breaks,
                                           {4, 16, 64}, {{0, 0}, {0.02, -2}, {0.06, -4}, {0.2, -6}})) {
            one.constant += logProbability;
            ofLevels.push_back(one);
        }
    const auto ofGround = likelihoods(own.middleCols(columns, columns), distances(2 * columns, 2), {16, 64},
                                      {{0, 0}, {0.02, 0}, {0.06, 0}, {0.2, 0}, {0.6, 0}});
    return likelyCauses(ofLevels, ofGround).head<kinds>();
}

}  // namespace

std::vector<Eigen::Vector2d> findLight(std::vector<SharedPlace> points, const std::vector<bool>& isFixed,
                                       const std::vector<ImagePosition>& images, const std::function<void()>& ask) {
    std::vector<Eigen::Vector2d> light(images.size(), Eigen::Vector2d::Zero());
    for (SharedPlace& point : points) {
        std::erase_if(point, [&](const ColorSight& sight) { return isFixed[static_cast<size_t>(sight.image)]; });
        // Temperatures and decibels don't grow in proportion to light.
        if (std::ranges::any_of(point, [](const ColorSight& sight) { return sight.value < 0; })) return light;
    }
    const std::vector<int32_t> groupOf = connectedImages(points, images.size());
    std::vector<std::vector<size_t>> groups(images.size());
    for (size_t image = 0; image < images.size(); ++image) groups[static_cast<size_t>(groupOf[image])].push_back(image);
    std::erase_if(groups, [](const std::vector<size_t>& group) { return group.size() < 3; });

    // What a little light of each kind would do if all images were alike.
    const auto count = static_cast<Eigen::Index>(images.size());
    Eigen::MatrixXd levels = Eigen::MatrixXd::Zero(count, causes + 1), ground = levels;
    const bool hasTimes = std::ranges::any_of(images, [](const ImagePosition& one) { return std::isfinite(one.time); });
    for (Eigen::Index kind = 0; kind < (hasTimes ? kinds : 2); ++kind) {
        constexpr double little = 0.01;
        std::vector<Eigen::Vector2d> removed;
        for (const ImagePosition& image : images) removed.push_back(lightAt(image.time, -little * Light::Unit(kind)));
        std::vector<SharedPlace> lit = points;
        for (SharedPlace& point : lit)
            for (ColorSight& sight : point) sight.value = 1;
        removeLight(lit, removed);
        const Look look = lookOf(lit, groupOf, ask);
        levels.col(1 + kind) = look.levels / little;
        ground.col(1 + kind) = look.ground / little;
    }
    for (Eigen::Index image = 0; image < count; ++image)
        levels(image, causes) = images[static_cast<size_t>(image)].exposure;

    // Strong light distorts the levels from which it is found. Without most of it they are exact.
    constexpr int rounds = 2;
    std::vector<Light> found(groups.size(), Light::Zero());
    for (int round = 0; round < rounds; ++round) {
        std::vector<SharedPlace> unlit = points;
        removeLight(unlit, light);
        const Look look = lookOf(unlit, groupOf, ask);
        for (size_t group = 0; group < groups.size(); ++group) {
            for (const size_t image : groups[group]) {
                const auto row = static_cast<Eigen::Index>(image);
                levels(row, 0) = look.levels[row] + levels.row(row).segment<kinds>(1).dot(found[group]);
                ground(row, 0) = look.ground[row] + ground.row(row).segment<kinds>(1).dot(found[group]);
            }
            found[group] = likelyLight(groups[group], images, levels, ground);
            for (const size_t image : groups[group]) light[image] = lightAt(images[image].time, found[group]);
        }
    }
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
