/*
 * Finds and judges camera poses from directions to known places. `through` turns three
 * observations into at most four candidate poses, `distance` tells how far a pose misses a single
 * observation, and `refine` improves a pose in place over many of them. All three map a place to
 * the camera's axes as rotation * place + shift, and accept it only where z is above 0.
 */
#include "adjustment_engine/resection.h"

#include <Eigen/Cholesky>
#include <Eigen/Eigenvalues>
#include <Eigen/Geometry>

#include <cmath>
#include <limits>

namespace vexa {
namespace {

Eigen::Vector3d placeOf(const SeenPlace& seenPlace) {
    return {seenPlace.place[0], seenPlace.place[1], seenPlace.place[2]};
}
Eigen::Vector3d rayOf(const SeenPlace& seen) {
    return Eigen::Vector3d(seen.direction.x, seen.direction.y, 1).normalized();
}

}  // namespace

double CameraPose::distance(const SeenPlace& seen) const {
    const Eigen::Vector3d p = rotation * placeOf(seen) + shift;
    // Negated so that a depth of NaN counts as behind the camera too.
    if (!(p.z() > 0)) return std::numeric_limits<double>::infinity();
    return std::hypot(p.x() / p.z() - seen.direction.x, p.y() / p.z() - seen.direction.y);
}

std::vector<CameraPose> CameraPose::through(std::span<const SeenPlace> three) {
    const Eigen::Vector3d p[]{placeOf(three[0]), placeOf(three[1]), placeOf(three[2])},
        ray[]{rayOf(three[0]), rayOf(three[1]), rayOf(three[2])};
    // The triangle's sides and the angles between the rays leave a polynomial of degree 4 for how far the third point
    // is beside the first (P3P, Grunert 1841).
    const double a2 = (p[1] - p[2]).squaredNorm(), b2 = (p[0] - p[2]).squaredNorm(), c2 = (p[0] - p[1]).squaredNorm();
    // Each cosine goes with the side of the same letter: a joins the second and third points and
    // is seen under the angle between their rays.
    const double cosA = ray[1].dot(ray[2]), cosB = ray[0].dot(ray[2]), cosC = ray[0].dot(ray[1]);
    if (!(std::min({a2, b2, c2}) > 0)) return {};
    const double q = (a2 - c2) / b2, s = (a2 + c2) / b2, ratioC = c2 / b2, ratioA = a2 / b2;
    const double four = (q - 1) * (q - 1) - 4 * ratioC * cosA * cosA;
    const double three3 = 4 * (q * (1 - q) * cosB - (1 - s) * cosA * cosC + 2 * ratioC * cosA * cosA * cosB);
    const double two = 2 * (q * q - 1 + 2 * q * q * cosB * cosB + 2 * (1 - ratioC) * cosA * cosA -
                            4 * s * cosA * cosB * cosC + 2 * (1 - ratioA) * cosC * cosC);
    const double one = 4 * (-q * (1 + q) * cosB + 2 * ratioA * cosC * cosC * cosB - (1 - s) * cosA * cosC);
    const double none = (1 + q) * (1 + q) - 4 * ratioA * cosC * cosC;
    // The coefficients are divided by the leading one below, so there is no pose where it
    // vanishes.
    if (!(std::fabs(four) > 1e-14)) return {};
    // The eigenvalues of this matrix are the roots of the polynomial.
    Eigen::Matrix4d companion = Eigen::Matrix4d::Zero();
    companion.bottomLeftCorner<3, 3>().setIdentity();
    companion.row(0) << -three3 / four, -two / four, -one / four, -none / four;
    const Eigen::EigenSolver<Eigen::Matrix4d> roots(companion, false);

    std::vector<CameraPose> poses;
    for (int i = 0; i < 4; ++i) {
        const double v = roots.eigenvalues()[i].real();
        // Rounding can split a double root into a pair with small imaginary parts, which the
        // tolerance lets through.
        if (std::fabs(roots.eigenvalues()[i].imag()) > 1e-4 || !(v > 0)) continue;
        const double u = ((q - 1) * v * v - 2 * q * cosB * v + 1 + q) / (2 * (cosC - v * cosA));
        // u and v are the distances to the second and third points as multiples of the first. The
        // law of cosines gives the first: b2 = 4, v = 1 and cosB = 0.5 make it sqrt(4 / 1) = 2.
        const double first = std::sqrt(b2 / (1 + v * v - 2 * v * cosB));
        if (!(u > 0) || !std::isfinite(first)) continue;
        Eigen::Matrix3d places, seen;
        places << p[0], p[1], p[2];
        seen << first * ray[0], u * first * ray[1], v * first * ray[2];
        const Eigen::Matrix4d transform = Eigen::umeyama(places, seen, false);
        poses.push_back({transform.topLeftCorner<3, 3>(), transform.topRightCorner<3, 1>()});
        if (!transform.allFinite()) poses.pop_back();
    }
    return poses;
}

// Takes up to eight Gauss-Newton steps, and returns true even if the last was still large. After
// false, the pose may already have moved in earlier rounds.
bool CameraPose::refine(std::span<const SeenPlace> seenPlaces) {
    for (int round = 0; round < 8; ++round) {
        Eigen::Matrix<double, 6, 6> sums = Eigen::Matrix<double, 6, 6>::Zero();
        Eigen::Matrix<double, 6, 1> values = Eigen::Matrix<double, 6, 1>::Zero();
        for (const SeenPlace& one : seenPlaces) {
            const Eigen::Vector3d p = rotation * placeOf(one) + shift;
            if (!(p.z() > 0)) return false;
            const double x = p.x() / p.z(), y = p.y() / p.z();
            const Eigen::Vector2d missed(x - one.direction.x, y - one.direction.y);
            Eigen::Matrix<double, 2, 6> slopes;
            // Derivatives of x and y by a small shift, then by a small turn about the camera's
            // centre.
            slopes.leftCols<3>() << 1 / p.z(), 0, -x / p.z(), 0, 1 / p.z(), -y / p.z();
            slopes.rightCols<3>() << -x * y, 1 + x * x, -y, -1 - y * y, x * y, x;
            sums += slopes.transpose() * slopes;
            values += slopes.transpose() * missed;
        }
        const Eigen::Matrix<double, 6, 1> step = sums.ldlt().solve(values);
        if (!step.allFinite()) return false;
        const double angle = step.tail<3>().norm();
        if (angle > 0) {
            const Eigen::Matrix3d turn = Eigen::AngleAxisd(-angle, step.tail<3>() / angle).toRotationMatrix();
            rotation = turn * rotation;
            // The turn acts on the whole of rotation * place + shift, so the shift must turn
            // along.
            shift = turn * shift;
        }
        shift -= step.head<3>();
        if (values.dot(step) < 1e-16 * static_cast<double>(seenPlaces.size())) break;
    }
    return true;
}

}  // namespace vexa
