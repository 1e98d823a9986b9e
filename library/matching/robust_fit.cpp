/*
 * Fits the two models that `robustFit` tries on pairs of places, and measures how far a pair is
 * off them. Both `fitted` functions take a bare sample as well as the many pairs that obey a
 * model, and return nothing when they find none, which lets the search go on with the next sample.
 * The epipolar fit solves a least-squares problem in normalised coordinates, forces the result to
 * rank 2 and turns it back to pixels, in which `distance` measures.
 */
#include "matching/robust_fit.h"

#include <Eigen/Eigenvalues>
#include <Eigen/SVD>

namespace vexa {
namespace {

// Hartley's normalisation (1997): moves places to their centroid and scales them to a mean distance of 1, since
// products of raw pixel coordinates lose too many digits.
Eigen::Matrix3d normalizing(std::span<const PlacePair> pairs, Coord PlacePair::*side) {
    Coord middle;
    for (const PlacePair& pair : pairs) {
        middle.x += (pair.*side).x;
        middle.y += (pair.*side).y;
    }
    middle.x /= static_cast<double>(pairs.size());
    middle.y /= static_cast<double>(pairs.size());
    double size = 0;
    for (const PlacePair& pair : pairs) size += std::hypot((pair.*side).x - middle.x, (pair.*side).y - middle.y);
    // Places (0, 0) and (4, 0) have the centre (2, 0) and distances with the sum 4, so the scale
    // is 2 / 4 and they land at -1 and 1. When all places coincide, 1 avoids a division by zero.
    const double scale = size > 0 ? static_cast<double>(pairs.size()) / size : 1;
    return Eigen::Matrix3d{{scale, 0, -middle.x * scale}, {0, scale, -middle.y * scale}, {0, 0, 1}};
}

}  // namespace

std::vector<PlacePair> placesOf(std::span<const FeatureMatch> matches) {
    std::vector<PlacePair> places;
    // Keeps the order, so that `fits[i]` of a robust fit tells about `matches[i]`.
    for (const auto& [a, b, distance] : matches) places.push_back({{a.column, a.row}, {b.column, b.row}});
    return places;
}

double PerspectiveModel::distance(const PlacePair& pair) const {
    const Coord at = transform(pair.from);
    const double away = std::hypot(at.x - pair.to.x, at.y - pair.to.y);
    return std::isnan(away) ? std::numeric_limits<double>::infinity() : away;
}

std::optional<PerspectiveModel> PerspectiveModel::fitted(std::span<const PlacePair> pairs) {
    const auto transform = transformBy<fitProjective>(pairs);
    return transform ? std::optional(PerspectiveModel{*transform}) : std::nullopt;
}

double EpipolarModel::distance(const PlacePair& pair) const {
    const auto [x, y] = pair.from;
    const auto [u, v] = pair.to;
    const double a = m[0] * x + m[1] * y + m[2], b = m[3] * x + m[4] * y + m[5], c = m[6] * x + m[7] * y + m[8],
                 d = m[0] * u + m[3] * v + m[6], e = m[1] * u + m[4] * v + m[7];
    // (a, b) and (d, e) are the normals of the lines in the second and the first image. The
    // product is the same for both, so the shorter normal gives the larger distance: a product of
    // 4 with normals of 2 and 4 gives 2.
    const double miss = std::abs(u * a + v * b + c), line = std::min(std::hypot(a, b), std::hypot(d, e));
    return miss <= 0 ? 0 : line > 0 ? miss / line : std::numeric_limits<double>::infinity();
}

std::optional<EpipolarModel> EpipolarModel::fitted(std::span<const PlacePair> pairs) {
    const Eigen::Matrix3d toUnitSquare = normalizing(pairs, &PlacePair::from),
                          targetToUnitSquare = normalizing(pairs, &PlacePair::to);
    Eigen::Matrix<double, 9, 9> sums = Eigen::Matrix<double, 9, 9>::Zero();
    for (const PlacePair& pair : pairs) {
        const Eigen::Vector3d p = toUnitSquare * Eigen::Vector3d(pair.from.x, pair.from.y, 1),
                              q = targetToUnitSquare * Eigen::Vector3d(pair.to.x, pair.to.y, 1);
        Eigen::Matrix<double, 9, 1> row;
        row << q.x() * p, q.y() * p, p;
        sums += row * row.transpose();
    }
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix<double, 9, 9>> solved(sums);
    // The eigenvalues ascend, so column 0 is the unit vector with the least sum of squared
    // products over all rows.
    const Eigen::Matrix<double, 9, 1> f = solved.eigenvectors().col(0);
    // A fundamental matrix has rank 2: all epipolar lines of an image meet in the epipole, where it would show the
    // other camera.
    const Eigen::JacobiSVD<Eigen::Matrix3d> parts(
        Eigen::Matrix3d{{f(0), f(1), f(2)}, {f(3), f(4), f(5)}, {f(6), f(7), f(8)}},
        Eigen::ComputeFullU | Eigen::ComputeFullV);
    Eigen::Vector3d sizes = parts.singularValues();
    if (!(sizes(0) > 0)) return std::nullopt;
    sizes(2) = 0;
    const Eigen::Matrix3d m = targetToUnitSquare.transpose() * parts.matrixU() * sizes.asDiagonal() *
                              parts.matrixV().transpose() * toUnitSquare;
    EpipolarModel model;
    for (int i = 0; i < 9; ++i) model.m[static_cast<size_t>(i)] = m(i / 3, i % 3);
    return model;
}

}  // namespace vexa
