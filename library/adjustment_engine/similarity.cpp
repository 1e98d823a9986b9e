/*
 * Fits a scale, a rotation and a shift that bring one set of points onto another. `between` fits
 * all pairs at once, after `widthBesideLength` has ruled out points on a line. `ofMost` calls it
 * on random triples and ranks the results by the median of their `misses`, so wrong pairs have
 * little say.
 */
#include "adjustment_engine/similarity.h"

#include "platform/core/median.h"

#include <Eigen/Geometry>
#include <Eigen/SVD>

#include <array>
#include <cmath>
#include <random>

namespace vexa {
namespace {

constexpr double onLine = 1e-7;  // below this, the rotation about the line is noise alone

// Reads the points as one run of numbers, so a Vector3 must consist of three doubles without
// padding. The result is a copy.
Eigen::Matrix3Xd columnsOf(std::span<const Vector3> points) {
    return Eigen::Map<const Eigen::Matrix3Xd>(points.empty() ? nullptr : points[0].data(), 3,
                                              static_cast<Eigen::Index>(points.size()));
}

}  // namespace

Vector3 Similarity::apply(const Vector3& p) const {
    Vector3 moved = shift;
    for (size_t i = 0; i < 3; ++i)
        moved[i] += scale * (rotation[3 * i] * p[0] + rotation[3 * i + 1] * p[1] + rotation[3 * i + 2] * p[2]);
    return moved;
}

std::optional<Similarity> Similarity::between(std::span<const Vector3> from, std::span<const Vector3> to) {
    if (from.size() != to.size() || from.size() < 3) return std::nullopt;
    const Eigen::Matrix3Xd first = columnsOf(from), second = columnsOf(to);
    if (!first.allFinite() || !second.allFinite()) return std::nullopt;
    if (!(widthBesideLength(from) > onLine) || !(widthBesideLength(to) > onLine)) return std::nullopt;
    const Eigen::Matrix4d transform = Eigen::umeyama(first, second, true);
    if (!transform.allFinite()) return std::nullopt;
    Similarity similarity;
    // A column of a rotation has length 1, so the length of a scaled one is the scale.
    similarity.scale = transform.col(0).head<3>().norm();
    if (!(similarity.scale > 0)) return std::nullopt;
    for (int i = 0; i < 3; ++i) {
        similarity.shift[static_cast<size_t>(i)] = transform(i, 3);
        for (int k = 0; k < 3; ++k)
            similarity.rotation[static_cast<size_t>(3 * i + k)] = transform(i, k) / similarity.scale;
    }
    return similarity;
}

std::optional<Similarity> Similarity::ofMost(std::span<const Vector3> from, std::span<const Vector3> to) {
    if (from.size() != to.size() || from.size() < 3) return std::nullopt;
    constexpr int rounds = 300;  // with a third of the pairs wrong, one in three samples has none of them
    std::mt19937 random(5489);   // the same samples every time
    std::optional<Similarity> best;
    double leastMiss = INFINITY;
    for (int round = 0; round < rounds; ++round) {
        std::array<Vector3, 3> first, second;
        for (size_t i = 0; i < 3; ++i) {
            // Drawn with replacement, so even three pairs can be sampled, though many of those
            // draws are useless.
            const size_t chosen = random() % from.size();
            first[i] = from[chosen];
            second[i] = to[chosen];
        }
        const auto one = between(first, second);  // none if a pair was chosen twice
        if (!one) continue;
        std::vector<double> all = one->misses(from, to);
        const double usual = upperMedian(all);
        // The negation also rejects a median of NaN. Among equals, the earliest sample stays.
        if (!(usual < leastMiss)) continue;
        best = one;
        leastMiss = usual;
    }
    return best;
}

// Goes by the length of `from`: `to` must have at least as many points.
std::vector<double> Similarity::misses(std::span<const Vector3> from, std::span<const Vector3> to) const {
    std::vector<double> all;
    for (size_t i = 0; i < from.size(); ++i) {
        const Vector3 at = apply(from[i]);
        all.push_back(std::hypot(at[0] - to[i][0], at[1] - to[i][1], at[2] - to[i][2]));
    }
    return all;
}

double widthBesideLength(std::span<const Vector3> points) {
    if (points.size() < 3) return 0;
    Eigen::Matrix3Xd from = columnsOf(points);
    from.colwise() -= from.rowwise().mean().eval();
    // The matrix holds sums of squares, hence the roots. Points at (±2, 0, 0) and (0, ±1, 0) give
    // 8 and 2, and so a share of 0.5. Thickness, the third extent, doesn't count.
    const Eigen::Vector3d extents =
        Eigen::JacobiSVD<Eigen::MatrixXd>(from * from.transpose()).singularValues().cwiseSqrt();
    return extents[0] > 0 ? extents[1] / extents[0] : 0;
}

}  // namespace vexa
