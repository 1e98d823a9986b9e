#include "adjustment_engine/flights.h"

#include "adjustment_engine/lean.h"
#include "platform/core/median.h"

#include <Eigen/Geometry>
#include <Eigen/QR>

#include <algorithm>
#include <array>
#include <cmath>

namespace vexa {
namespace {

struct ComparedImage {
    size_t centre = 0;  // index of its recorded place
    Eigen::Vector2d at{};
    double above = 0, deviation = 0;  // how much higher the image was recorded than it was found
};

std::vector<ComparedImage> compareHeights(const std::vector<KnownPlace>& centres, const Block& found) {
    std::vector<ComparedImage> images;
    for (size_t i = 0; i < centres.size(); ++i) {
        const KnownPlace& known = centres[i];
        const BlockImage& image = found.images[static_cast<size_t>(known.of)];
        if (!image.isPlaced || !std::isfinite(known.deviations[2])) continue;
        images.push_back({i,
                          {image.centre[0] - centres[0].place[0], image.centre[1] - centres[0].place[1]},
                          known.place[2] - image.centre[2],
                          known.deviations[2]});
    }
    return images;
}

// bench/flights.py tells which flights a change of these constants makes worse.
constexpr size_t fewest = 5;  // images of a flight

// Numbers the flights. A new one begins where the height jumps by more than usual and by more than receivers are off,
// and stays there: a single image may have been recorded, or found, somewhere else.
std::vector<size_t> flightsOf(const std::vector<ComparedImage>& images) {
    // The tilt of the block is the one on which most steps agree, however large the jumps are (IRLS).
    Eigen::Vector2d tilt = Eigen::Vector2d::Zero();
    std::vector<double> jumps(images.size());
    for (int round = 0; round < 20; ++round) {
        Eigen::Matrix2d sums = Eigen::Matrix2d::Zero();
        Eigen::Vector2d values = Eigen::Vector2d::Zero();
        for (size_t i = 1; i < images.size(); ++i) {
            const Eigen::Vector2d step = images[i].at - images[i - 1].at;
            const double up = images[i].above - images[i - 1].above;
            jumps[i] = std::fabs(up - tilt.dot(step));
            const double weight = 1 / std::max(step.norm() * jumps[i], 1e-3 * images[i].deviation);
            sums += weight * step * step.transpose();
            values += weight * up * step;
        }
        tilt = sums.completeOrthogonalDecomposition().solve(values);
    }
    std::vector<double> sorted(jumps.begin() + 1, jumps.end());
    const double usual = 8 * upperMedian(sorted);
    constexpr double tiltError = 0.02;
    const auto levelOf = [&](size_t first) {
        std::vector<double> heights(fewest);
        for (size_t k = 0; k < fewest; ++k) heights[k] = images[first + k].above - tilt.dot(images[first + k].at);
        return upperMedian(heights);
    };
    std::vector<size_t> flights(images.size());
    for (size_t i = 1; i < images.size(); ++i) {
        const double most = std::max(usual, std::hypot(images[i - 1].deviation, images[i].deviation)) +
                            tiltError * (images[i].at - images[i - 1].at).norm();
        const bool isFlight = jumps[i] > most && i >= fewest && i + fewest <= images.size() &&
                              std::fabs(levelOf(i) - levelOf(i - fewest)) > most;
        flights[i] = flights[i - 1] + isFlight;
    }
    return flights;
}

}  // namespace

bool alignFlights(std::vector<KnownPlace>& centres, const std::vector<KnownTurn>& turns, const Block& found) {
    const std::vector<ComparedImage> images = compareHeights(centres, found);
    if (images.size() < 2 * fewest) return false;
    const std::vector<size_t> flights = flightsOf(images);
    const size_t flightCount = flights.back() + 1;
    if (flightCount == 1) return false;

    // The unknowns are the tilt of the block, of which the recorded angles tell as well, and the level of each flight.
    const auto size = static_cast<Eigen::Index>(flightCount + 2);
    Eigen::MatrixXd sums = Eigen::MatrixXd::Zero(size, size);
    Eigen::VectorXd values = Eigen::VectorXd::Zero(size);
    for (const KnownTurn& known : turns) {
        const BlockImage& image = found.images[static_cast<size_t>(known.image)];
        if (!image.isPlaced) continue;
        const Eigen::Vector3d lean = leanOf(image, known);
        const double aboutX = 1 / (known.deviations[0] * known.deviations[0]),
                     aboutY = 1 / (known.deviations[1] * known.deviations[1]);
        sums(0, 0) += aboutY;
        values[0] -= aboutY * lean[1];
        sums(1, 1) += aboutX;
        values[1] += aboutX * lean[0];
    }
    for (size_t i = 0; i < images.size(); ++i) {
        const std::array<Eigen::Index, 3> unknowns{0, 1, static_cast<Eigen::Index>(flights[i] + 2)};
        const Eigen::Vector3d row(images[i].at[0], images[i].at[1], 1);
        const double weight = 1 / (images[i].deviation * images[i].deviation);
        sums(unknowns, unknowns) += weight * row * row.transpose();
        values(unknowns) += weight * images[i].above * row;
    }
    const Eigen::VectorXd levels = sums.completeOrthogonalDecomposition().solve(values).tail(size - 2),
                          weights = sums.diagonal().tail(size - 2);
    const double commonLevel = weights.dot(levels) / weights.sum();
    for (size_t i = 0; i < images.size(); ++i)
        centres[images[i].centre].place[2] -= levels[static_cast<Eigen::Index>(flights[i])] - commonLevel;
    return true;
}

}  // namespace vexa
