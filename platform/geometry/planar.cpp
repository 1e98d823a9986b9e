/*
 * Calculates affine and projective transformations of the plane: composes, inverts and applies
 * them, and fits them to pairs of points. Both fits normalize their input, solve a least squares
 * problem and fold the normalization back into the result, so callers see plain map coordinates. A
 * projective transformation is kept with its last matrix element scaled to 1. Its `side` records
 * which sign the denominator has for usable points and has to be carried through each conversion.
 */
#include "platform/geometry/planar.h"

#include "platform/com/error.h"
#include "platform/core/least_squares.h"

#include <Eigen/Dense>

#include <numbers>

namespace vexa {
namespace {

// Moves the points to their centroid and scales them to a size near 1, as in Hartley's normalisation (1997). Map
// coordinates in the millions would lose digits in the equations.
Affine normalizing(std::span<const Coord> points) {
    double x = 0, y = 0, size = 0;
    const auto count = static_cast<double>(points.size());
    for (const Coord p : points) {
        x += p.x / count;
        y += p.y / count;
    }
    for (const Coord p : points) size += std::hypot(p.x - x, p.y - y) / count;
    // Points that all coincide have size 0 and keep the scale 1, which avoids a division by zero
    // and leaves the error to the solver.
    const double scale = size > 0 ? 1 / size : 1;
    return {scale, 0, -x * scale, 0, scale, -y * scale};
}

void checkPairs(std::span<const Coord> from, std::span<const Coord> to, size_t least) {
    // Each pair gives two equations, so six parameters need 3 pairs and eight need 4.
    if (from.size() != to.size() || from.size() < least)
        fail(E_INVALIDARG, "At least " + std::to_string(least) + " pairs of points are needed.");
}

constexpr auto ambiguityText = "The points don't settle a transformation: they lie on a line or in one place.";

Eigen::Matrix3d matrixOf(const Affine& t) { return Eigen::Matrix3d{{t.a, t.b, t.c}, {t.d, t.e, t.f}, {0, 0, 1}}; }
Eigen::Matrix3d matrixOf(const Projective& t) {
    return Eigen::Matrix3d{{t.p[0], t.p[1], t.p[2]}, {t.p[3], t.p[4], t.p[5]}, {t.p[6], t.p[7], 1}};
}
Projective fromMatrix(const Eigen::Matrix3d& m) {
    if (std::fabs(m(2, 2)) < 1e-300) fail(E_FAIL, "The transformation can't be written with eight parameters.");
    Projective result;
    for (int i = 0; i < 8; ++i) result.p[static_cast<size_t>(i)] = m(i / 3, i % 3) / m(2, 2);
    // Dividing by a negative element flips the sign of the denominator at every point. `side`
    // remembers this: with an element of -2, a denominator of 4 becomes -2, and -2 * -1 is still
    // positive.
    result.side = std::copysign(1, m(2, 2));
    return result;
}

}  // namespace

Affine Affine::inverse() const {
    const double det = determinant();
    // Testing the reciprocal also catches determinants so small that dividing by them overflows.
    if (!std::isfinite(1 / det)) fail(E_FAIL, "The transformation can't be inverted.");
    return {e / det, -b / det, (b * f - c * e) / det, -d / det, a / det, (c * d - a * f) / det};
}
// Applies `g` first and this transformation second.
Affine Affine::after(const Affine& g) const {
    return {a * g.a + b * g.d, a * g.b + b * g.e, a * g.c + b * g.f + c,
            d * g.a + e * g.d, d * g.b + e * g.e, d * g.c + e * g.f + f};
}
Affine Affine::turn(Coord centre, double degrees) {
    const double cosine = std::cos(degrees * std::numbers::pi / 180), sine = std::sin(degrees * std::numbers::pi / 180);
    return {cosine, -sine,  centre.x - cosine * centre.x + sine * centre.y,
            sine,   cosine, centre.y - sine * centre.x - cosine * centre.y};
}
// Both sides of `from` are divisors and must not be zero. Mapping 5..15 to 100..200 gives the
// scale 10 and the offset 100 - 50 = 50.
Affine Affine::between(const Box2& from, const Box2& to) {
    const double sx = to.width() / from.width(), sy = to.height() / from.height();
    return {sx, 0, to.xMin - sx * from.xMin, 0, sy, to.yMin - sy * from.yMin};
}

Coord Projective::operator()(Coord point) const {
    const double w = p[6] * point.x + p[7] * point.y + 1;
    // Without a side only a denominator of zero is refused. With one, the negated comparison also
    // refuses not-a-number.
    if (side == 0 ? w == 0 : !(w * side > 0))
        return {std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::quiet_NaN()};
    return {(p[0] * point.x + p[1] * point.y + p[2]) / w, (p[3] * point.x + p[4] * point.y + p[5]) / w};
}
// The first point with a finite denominator decides; without such a point the side stays as it
// was.
Projective Projective::seeing(std::span<const Coord> points) const {
    Projective result = *this;
    for (const Coord point : points)
        if (const double w = p[6] * point.x + p[7] * point.y + 1; std::isfinite(w)) {
            result.side = std::copysign(1, w);
            break;
        }
    return result;
}
Projective Projective::inverse() const {
    const Eigen::Matrix3d m = matrixOf(*this);
    Eigen::Matrix3d inverted;
    bool possible = false;
    m.computeInverseWithCheck(inverted, possible, 1e-300);
    if (!possible) fail(E_FAIL, "The transformation can't be inverted.");
    Projective back = fromMatrix(inverted);
    // The inverse matrix has the denominator 1 / w, whose sign is that of `side`. A side of 0
    // stays 0.
    back.side *= side;
    return back;
}

Affine fitAffine(std::span<const Coord> from, std::span<const Coord> to) {
    checkPairs(from, to, 3);
    const Affine normalizer = normalizing(from);
    const auto count = static_cast<Eigen::Index>(from.size());
    Eigen::MatrixXd rows(count, 3);
    Eigen::MatrixXd targets(count, 2);
    for (Eigen::Index i = 0; i < count; ++i) {
        const Coord p = normalizer(from[static_cast<size_t>(i)]);
        rows.row(i) << p.x, p.y, 1;
        targets.row(i) << to[static_cast<size_t>(i)].x, to[static_cast<size_t>(i)].y;
    }
    const Eigen::MatrixXd s = leastSquares(rows, targets, ambiguityText);
    // The equations were solved for normalized points, so the normalizer has to run first.
    return Affine{s(0, 0), s(1, 0), s(2, 0), s(0, 1), s(1, 1), s(2, 1)}.after(normalizer);
}

Projective fitProjective(std::span<const Coord> from, std::span<const Coord> to) {
    checkPairs(from, to, 4);
    const Affine normalizer = normalizing(from), targetNormalizer = normalizing(to);
    const auto count = static_cast<Eigen::Index>(from.size());
    Eigen::MatrixXd rows(2 * count, 8);
    Eigen::VectorXd values(2 * count);
    for (Eigen::Index i = 0; i < count; ++i) {
        const Coord p = normalizer(from[static_cast<size_t>(i)]), q = targetNormalizer(to[static_cast<size_t>(i)]);
        // The fraction is multiplied by its denominator to make the equations linear in the eight
        // unknowns. The errors minimized are therefore weighted by that denominator.
        rows.row(2 * i) << p.x, p.y, 1, 0, 0, 0, -p.x * q.x, -p.y * q.x;
        rows.row(2 * i + 1) << 0, 0, 0, p.x, p.y, 1, -p.x * q.y, -p.y * q.y;
        values(2 * i) = q.x;
        values(2 * i + 1) = q.y;
    }
    const Eigen::VectorXd s = leastSquares(rows, values, ambiguityText);
    const Eigen::Matrix3d m{{s(0), s(1), s(2)}, {s(3), s(4), s(5)}, {s(6), s(7), 1}};
    // Read from right to left: normalize, transform, undo the normalization of the targets. The
    // centroid of `from` has the denominator 1 before scaling, so `side` marks its side.
    return fromMatrix(matrixOf(targetNormalizer.inverse()) * m * matrixOf(normalizer));
}

}  // namespace vexa
