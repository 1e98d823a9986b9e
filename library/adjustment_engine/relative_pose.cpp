#include "adjustment_engine/relative_pose.h"

#include <Eigen/Eigenvalues>
#include <Eigen/LU>
#include <Eigen/SVD>

#include <cmath>
#include <limits>

namespace vexa {
namespace {

// The five-point method (Nistér 2004, Stewénius et al. 2006). Polynomials in x, y and z up to the third degree are
// stored by the powers of their terms: those of degree 3 first, as the solution eliminates them.
constexpr int powers[20][3]{{3, 0, 0}, {2, 1, 0}, {2, 0, 1}, {1, 2, 0}, {1, 1, 1}, {1, 0, 2}, {0, 3, 0},
                            {0, 2, 1}, {0, 1, 2}, {0, 0, 3}, {2, 0, 0}, {1, 1, 0}, {1, 0, 1}, {0, 2, 0},
                            {0, 1, 1}, {0, 0, 2}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 0}};
using Polynomial = Eigen::Matrix<double, 20, 1>;

constexpr struct Products {
    int8_t productIndex[20][20]{};
    constexpr Products() {
        for (int a = 0; a < 20; ++a)
            for (int b = 0; b < 20; ++b) {
                productIndex[a][b] = -1;
                for (int8_t c = 0; c < 20; ++c) {
                    bool same = true;
                    for (int k = 0; k < 3; ++k) same = same && powers[c][k] == powers[a][k] + powers[b][k];
                    if (same) productIndex[a][b] = c;
                }
            }
    }
} products;

// Multiplies a polynomial by a linear one. `firstOfA` is the first term that `a` has: 16 when it is linear, 10 when it
// has degree 2.
Polynomial product(const Polynomial& a, int firstOfA, const Polynomial& b) {
    Polynomial result = Polynomial::Zero();
    for (int i = firstOfA; i < 20; ++i)
        for (int k = 16; k < 20; ++k) result[products.productIndex[i][k]] += a[i] * b[k];
    return result;
}

void addPoses(const Eigen::Matrix3d& essential, std::span<const SeenTwice> commonPoints,
              std::vector<RelativePose>& poses) {
    const Eigen::JacobiSVD<Eigen::Matrix3d> parts(essential, Eigen::ComputeFullU | Eigen::ComputeFullV);
    Eigen::Matrix3d u = parts.matrixU(), v = parts.matrixV();
    if (u.determinant() < 0) u = -u;
    if (v.determinant() < 0) v = -v;
    const Eigen::Matrix3d quarter{{0, -1, 0}, {1, 0, 0}, {0, 0, 1}};
    for (const Eigen::Matrix3d& turn : {quarter, Eigen::Matrix3d(quarter.transpose())})
        for (const double sign : {1.0, -1.0}) {
            const RelativePose pose{u * turn * v.transpose(), sign * u.col(2), essential / essential.norm()};
            bool ahead = true;
            for (const SeenTwice& one : commonPoints) ahead = ahead && std::isfinite(pose.distance(one));
            if (ahead) poses.push_back(pose);
        }
}

}  // namespace

double RelativePose::distance(const SeenTwice& seen) const {
    const Eigen::Vector3d p(seen.from.x, seen.from.y, 1), q(seen.to.x, seen.to.y, 1);
    const Eigen::Vector3d ray = rotation * p, across = ray.cross(q);
    // The signs of the depths at which the rays come closest to each other.
    if (!(q.cross(shift).dot(across) > 0) || !(ray.cross(shift).dot(across) > 0))
        return std::numeric_limits<double>::infinity();
    const Eigen::Vector3d line = essential * p, other = essential.transpose() * q;
    return std::fabs(q.dot(line)) / std::sqrt(line.head<2>().squaredNorm() + other.head<2>().squaredNorm());
}

std::vector<RelativePose> RelativePose::through(std::span<const SeenTwice> five) {
    Eigen::Matrix<double, 9, 5> rows;
    for (int i = 0; i < 5; ++i) {
        const auto& [p, q] = five[static_cast<size_t>(i)];
        rows.col(i) << q.x * p.x, q.x * p.y, q.x, q.y * p.x, q.y * p.y, q.y, p.x, p.y, 1;
    }
    // Five points determine the essential matrix up to a sum of four known matrices with the unknown factors x, y, z
    // and 1. Ten cubic equations tell when the sum is an essential matrix.
    const Eigen::JacobiSVD<Eigen::Matrix<double, 9, 5>> parts(rows, Eigen::ComputeFullU);
    std::array<std::array<Polynomial, 3>, 3> e;
    for (size_t r = 0; r < 3; ++r)
        for (size_t c = 0; c < 3; ++c) {
            e[r][c].setZero();
            e[r][c].tail<4>() = parts.matrixU().row(static_cast<Eigen::Index>(3 * r + c)).tail<4>();
        }
    Eigen::Matrix<double, 10, 20> equations;
    const auto minor = [&](size_t a, size_t b) -> Polynomial {  // 2 x 2 minors of the last two rows
        return product(e[1][a], 16, e[2][b]) - product(e[1][b], 16, e[2][a]);
    };
    equations.row(0) =
        product(minor(1, 2), 10, e[0][0]) - product(minor(0, 2), 10, e[0][1]) + product(minor(0, 1), 10, e[0][2]);
    std::array<std::array<Polynomial, 3>, 3> square;
    for (size_t r = 0; r < 3; ++r)
        for (size_t c = 0; c < 3; ++c)
            square[r][c] =
                product(e[r][0], 16, e[c][0]) + product(e[r][1], 16, e[c][1]) + product(e[r][2], 16, e[c][2]);
    const Polynomial half = (square[0][0] + square[1][1] + square[2][2]) / 2;
    for (size_t r = 0; r < 3; ++r) square[r][r] -= half;
    for (size_t r = 0; r < 3; ++r)
        for (size_t c = 0; c < 3; ++c)
            equations.row(static_cast<Eigen::Index>(1 + 3 * r + c)) = product(square[r][0], 10, e[0][c]) +
                                                                      product(square[r][1], 10, e[1][c]) +
                                                                      product(square[r][2], 10, e[2][c]);

    const Eigen::Matrix<double, 10, 10> rest = equations.leftCols<10>().partialPivLu().solve(equations.rightCols<10>());
    if (!rest.allFinite()) return {};
    // The action matrix: multiplication by x, of the terms below degree 3. Its eigenvectors are the solutions.
    Eigen::Matrix<double, 10, 10> actionMatrix = Eigen::Matrix<double, 10, 10>::Zero();
    actionMatrix.topRows<6>() = -rest.topRows<6>();
    actionMatrix(6, 0) = actionMatrix(7, 1) = actionMatrix(8, 2) = actionMatrix(9, 6) = 1;
    const Eigen::EigenSolver<Eigen::Matrix<double, 10, 10>> solved(actionMatrix);
    std::vector<RelativePose> poses;
    for (int i = 0; i < 10; ++i) {
        if (std::fabs(solved.eigenvalues()[i].imag()) > 1e-9) continue;
        const Eigen::Matrix<double, 10, 1> terms = solved.eigenvectors().col(i).real();
        const Eigen::Vector4d xyz = terms.tail<4>() / terms[9];
        if (!xyz.allFinite()) continue;
        const Eigen::Matrix<double, 9, 1> found = parts.matrixU().rightCols<4>() * xyz;
        addPoses(Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>(found.data()), five, poses);
    }
    return poses;
}

}  // namespace vexa
