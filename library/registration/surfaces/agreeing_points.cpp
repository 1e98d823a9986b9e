#include "registration/surfaces/agreeing_points.h"

#include "platform/core/median.h"
#include "platform/core/still_wanted.h"
#include "registration/base/point_cloud.h"

#include <Eigen/Dense>

#include <algorithm>
#include <array>
#include <cmath>

namespace vexa {
namespace {

constexpr int32_t neighbourCount = std::tuple_size_v<PointsAround>;
// bench/flights.py tells which surfaces a change of these constants makes worse.
constexpr ptrdiff_t minAgreeing = 3;  // neighbours that must lie at a similar height
constexpr ptrdiff_t walls = 4;        // neighbours that lie far off: between houses no plane tells anything
// Two heights fit if they differ by less than this many times the usual error: that of points seen by three or more
// photos or, in hills, that of the neighbours.
constexpr double maxErrorRatio = 4;
constexpr double exactness = 1e-3;  // metres

// How far a point and its neighbours lie above a plane through the neighbours. The plane has the least absolute
// deviations (IRLS), so that a few wrong heights don't move it.
struct Heights {
    double ownDeviation = 0;
    std::array<double, neighbourCount> otherDeviations{};
    double usualDeviation = 0;  // the usual deviation of the others
};
Heights heightsOver(const WKSPointZ& place, const std::array<WKSPointZ, neighbourCount>& others) {
    Eigen::Matrix<double, neighbourCount, 3> terms;
    Eigen::Vector<double, neighbourCount> heights, weights;
    for (int i = 0; i < neighbourCount; ++i) {
        const WKSPointZ& other = others[static_cast<size_t>(i)];
        terms.row(i) << 1, other.x - place.x, other.y - place.y;
        heights[i] = other.z - place.z;
    }
    const double reach = std::max(terms.rightCols<2>().cwiseAbs().maxCoeff(), 1e-12);
    terms.rightCols<2>() /= reach;
    weights.setOnes();
    Eigen::Vector<double, neighbourCount> deviations;
    Eigen::Vector3d plane;
    for (int round = 0; round < 12; ++round) {
        Eigen::Matrix3d sums = terms.transpose() * weights.asDiagonal() * terms;
        sums.diagonal().tail<2>().array() += 1e-6 * sums(0, 0);  // the neighbours may lie in a row
        plane = sums.ldlt().solve(terms.transpose() * weights.cwiseProduct(heights));
        deviations = heights - terms * plane;
        std::vector<double> misses(neighbourCount);
        for (int i = 0; i < neighbourCount; ++i) misses[static_cast<size_t>(i)] = std::fabs(deviations[i]);
        weights = deviations.cwiseAbs().cwiseMax(exactness + upperMedian(misses)).cwiseInverse();
    }
    Heights found{-plane[0]};
    std::copy(deviations.begin(), deviations.end(), found.otherDeviations.begin());
    std::vector<double> misses(neighbourCount);
    std::ranges::transform(deviations, misses.begin(), [](double miss) { return std::fabs(miss); });
    found.usualDeviation = upperMedian(misses);
    return found;
}

}  // namespace

std::vector<SeenPoint> agreeingPoints(std::vector<SeenPoint> points) {
    const auto isChecked = [](const SeenPoint& point) { return point.sights > 2; };
    if (points.size() <= neighbourCount || std::ranges::none_of(points, isChecked)) return points;
    std::vector<WKSPointZ> places;
    for (const SeenPoint& point : points) places.push_back(point.place);
    const std::vector<PointsAround> neighbours = pointsAroundEach(places);

    std::vector<Heights> heights(points.size());
    std::vector<double> checkedDeviations;
    for (size_t i = 0; i < points.size(); ++i) {
        if (points[i].sights < 2) continue;
        if (i % 1024 == 0) checkWanted();
        std::array<WKSPointZ, neighbourCount> others;
        for (size_t k = 0; k < neighbourCount; ++k) others[k] = places[neighbours[i][k]];
        heights[i] = heightsOver(places[i], others);
        if (isChecked(points[i])) checkedDeviations.push_back(std::fabs(heights[i].ownDeviation));
    }
    const double maxDeviation = maxErrorRatio * std::max(upperMedian(checkedDeviations), exactness);
    std::vector<SeenPoint> keptPoints;
    for (size_t i = 0; i < points.size(); ++i) {
        const Heights& here = heights[i];
        const double near = std::max(maxDeviation, maxErrorRatio * here.usualDeviation);
        const auto liesAlike = [&](double other) { return std::fabs(other - here.ownDeviation) < near; };
        const auto liesFarOff = [&](double other) { return std::fabs(other) > 10 * maxDeviation; };
        if (points[i].sights != 2 || std::ranges::count_if(here.otherDeviations, liesAlike) >= minAgreeing ||
            std::ranges::count_if(here.otherDeviations, liesFarOff) >= walls)
            keptPoints.push_back(points[i]);
    }
    return keptPoints;
}

}  // namespace vexa
