#include "color/points/side_light.h"

#include "color/points/likely_causes.h"
#include "color/points/photo_order.h"
#include "statistics/band_statistics.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace vexa {
namespace {

// Light in a group of images: its mean to the right and down, then how it changes while the sun goes round in a day.
using Light = Eigen::Vector<double, lightKinds>;
Eigen::Vector2d lightAt(double time, const Light& light) {
    const double sunAngle = 2 * std::numbers::pi * time;
    Eigen::Vector2d sum = light.head(2);
    if (std::isfinite(time)) sum += std::cos(sunAngle) * light.segment(2, 2) + std::sin(sunAngle) * light.tail(2);
    return sum;
}

// Images that are connected by overlaps, in the order in which they were taken.
struct ImageGroup {
    std::vector<size_t> images;
    std::vector<double> numbers;  // in the sequence of photos
    Light light = Light::Zero();
};

std::vector<ImageGroup> groupsIn(const std::vector<int32_t>& groupOf, const std::vector<double>& times) {
    std::vector<ImageGroup> groups(groupOf.size());
    for (size_t image = 0; image < groupOf.size(); ++image)
        groups[static_cast<size_t>(groupOf[image])].images.push_back(image);
    std::erase_if(groups, [](const ImageGroup& group) { return group.images.size() < 3; });
    for (ImageGroup& group : groups) group.numbers = sortByTime(group.images, times);
    return groups;
}

// What an adjustment makes of the images when it knows of no light: how bright each is relative to the others, and how
// bright the ground is that it shows. Both are fractions of the ground's mean brightness in its group.
struct Adjusted {
    Eigen::VectorXd levels, ground;
};

Adjusted adjust(const std::vector<SharedPlace>& points, const std::vector<int32_t>& groupOf,
                const std::function<void()>& ask) {
    constexpr Eigen::Index terms = 3;  // a level, and its slopes to the right and down
    const std::vector<PointColors> colors =
        adjustColors(points, std::vector<bool>(groupOf.size()), terms, groupOf, ask);
    std::vector<Moments> imageValues(groupOf.size()), groupValues(groupOf.size());
    for (const SharedPlace& point : points)
        for (const ColorSight& sight : point)
            imageValues[static_cast<size_t>(sight.image)].add(correctedValue(sight, colors), 1);
    for (size_t image = 0; image < groupOf.size(); ++image)
        if (imageValues[image].weight > 0)
            groupValues[static_cast<size_t>(groupOf[image])].add(imageValues[image].mean, 1);
    const auto rows = static_cast<Eigen::Index>(groupOf.size());
    Adjusted adjusted{Eigen::VectorXd::Zero(rows), Eigen::VectorXd::Zero(rows)};
    for (size_t image = 0; image < groupOf.size(); ++image) {
        const double brightness = groupValues[static_cast<size_t>(groupOf[image])].mean;
        if (!(brightness > 0)) continue;
        const auto row = static_cast<Eigen::Index>(image);
        adjusted.levels[row] = colors[image][0] / brightness;
        adjusted.ground[row] = imageValues[image].mean / brightness;
    }
    return adjusted;
}

// How bright the images and the ground seem to be, and what each cause adds to that.
struct Explained {
    CausedValues levels, ground;
};

// Finds what light of each kind adds, by an adjustment of images that are all alike but for a little of this light. How
// bright the images themselves are isn't measured yet.
Explained effectsOfCauses(const std::vector<SharedPlace>& points, const std::vector<int32_t>& groupOf,
                          const std::vector<ImageCapture>& images, const std::function<void()>& ask) {
    constexpr double littleLight = 0.01;
    const auto rows = static_cast<Eigen::Index>(images.size());
    const CausedValues nothing{Eigen::VectorXd::Zero(rows), Eigen::MatrixXd::Zero(rows, causeCount)};
    Explained brightness{nothing, nothing};
    const bool hasTimes = std::ranges::any_of(images, [](const ImageCapture& one) { return std::isfinite(one.time); });
    for (Eigen::Index kind = 0; kind < (hasTimes ? lightKinds : 2); ++kind) {
        std::vector<Eigen::Vector2d> oppositeLight;  // to remove it adds light
        for (const ImageCapture& image : images)
            oppositeLight.push_back(lightAt(image.time, -littleLight * Light::Unit(kind)));
        std::vector<SharedPlace> litPoints = points;
        for (SharedPlace& point : litPoints)
            for (ColorSight& sight : point) sight.value = 1;
        removeLight(litPoints, oppositeLight);
        const Adjusted adjusted = adjust(litPoints, groupOf, ask);
        brightness.levels.effects.col(kind) = adjusted.levels / littleLight;
        brightness.ground.effects.col(kind) = adjusted.ground / littleLight;
    }
    for (Eigen::Index row = 0; row < rows; ++row)
        brightness.levels.effects(row, recordedExposure) = images[static_cast<size_t>(row)].exposure;
    return brightness;
}

// Of many rows, several successive ones are replaced by their mean, because the time to compare all grows with the cube
// of their number.
Eigen::MatrixXd summarized(const Eigen::MatrixXd& rows) {
    constexpr Eigen::Index mostRows = 200;
    const Eigen::Index count = std::min(rows.rows(), mostRows);
    Eigen::MatrixXd means(count, rows.cols());
    for (Eigen::Index row = 0; row < count; ++row) {
        const Eigen::Index first = row * rows.rows() / count, end = (row + 1) * rows.rows() / count;
        means.row(row) = rows.middleRows(first, end - first).colwise().mean();
    }
    return means;
}

CausedValues summarized(const CausedValues& values, const std::vector<size_t>& images) {
    const auto allCauses = Eigen::seqN(Eigen::Index{0}, values.effects.cols());
    return {summarized(values.measured(images)), summarized(values.effects(images, allCauses))};
}

Eigen::MatrixXd distancesBetween(const Eigen::MatrixXd& positions) {
    Eigen::MatrixXd distances(positions.rows(), positions.rows());
    for (Eigen::Index row = 0; row < positions.rows(); ++row)
        distances.col(row) = (positions.rowwise() - positions.row(row)).rowwise().norm();
    return distances;
}

Light likelyLight(const ImageGroup& group, const std::vector<ImageCapture>& images, const Explained& brightness) {
    const auto count = static_cast<Eigen::Index>(group.images.size());
    Eigen::MatrixXd middles(count, 2);
    for (Eigen::Index row = 0; row < count; ++row)
        middles.row(row) = images[group.images[static_cast<size_t>(row)]].middle.transpose();
    const Eigen::VectorXd numbers = Eigen::VectorXd::Map(group.numbers.data(), count);
    return likelyCauses(summarized(brightness.levels, group.images), summarized(brightness.ground, group.images),
                        distancesBetween(summarized(numbers)), distancesBetween(summarized(middles)))
        .head<lightKinds>();
}

}  // namespace

std::vector<Eigen::Vector2d> findLight(std::vector<SharedPlace> points, const std::vector<bool>& isFixed,
                                       const std::vector<ImageCapture>& images, const std::function<void()>& ask) {
    std::vector<Eigen::Vector2d> light(images.size(), Eigen::Vector2d::Zero());
    for (SharedPlace& point : points) {
        std::erase_if(point, [&](const ColorSight& sight) { return isFixed[static_cast<size_t>(sight.image)]; });
        // Temperatures and decibels don't grow in proportion to light.
        if (std::ranges::any_of(point, [](const ColorSight& sight) { return sight.value < 0; })) return light;
    }
    std::vector<double> times;
    for (const ImageCapture& image : images) times.push_back(image.time);
    const std::vector<int32_t> groupOf = connectedImages(points, images.size());
    std::vector<ImageGroup> groups = groupsIn(groupOf, likelyTimes(times, points));
    Explained brightness = effectsOfCauses(points, groupOf, images, ask);

    // Strong light distorts the levels from which it is found. So the second round finds it from images without most of
    // it, and adds what the removed light had done to them.
    constexpr int rounds = 2;
    for (int round = 0; round < rounds; ++round) {
        std::vector<SharedPlace> unlitPoints = points;
        removeLight(unlitPoints, light);
        const Adjusted adjusted = adjust(unlitPoints, groupOf, ask);
        for (ImageGroup& group : groups) {
            for (const size_t image : group.images) {
                const auto row = static_cast<Eigen::Index>(image);
                const auto withLight = [&](double value, const CausedValues& values) {
                    return value + values.effects.row(row).head<lightKinds>().dot(group.light);
                };
                brightness.levels.measured[row] = withLight(adjusted.levels[row], brightness.levels);
                brightness.ground.measured[row] = withLight(adjusted.ground[row], brightness.ground);
            }
            group.light = likelyLight(group, images, brightness);
            for (const size_t image : group.images) light[image] = lightAt(images[image].time, group.light);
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
