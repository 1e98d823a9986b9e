/*
 * Fits pairs of polynomials to control points, applies them, and converts them between origins and
 * to and from affine transformations. A fit of the first to third order normalises the source
 * points, builds a matrix of terms, solves it by least squares, and scales the solution back, with
 * the middle of the points as the origin. Shifts and similarities have fits of their own with
 * fewer unknowns. The error estimate uses the same normalising and the same terms, so it judges
 * the system that a fit would solve.
 */
#include "xform/poly2.h"

#include "platform/com/error.h"
#include "platform/core/least_squares.h"
#include "platform/geometry/triangulation.h"
#include "platform/raster_core/vectorized.h"

#include <Eigen/QR>

#include <algorithm>

namespace vexa {
namespace {

// The order is a template parameter, so that the choice of formula is made at compile time and not
// for each point. The coefficients are copied to locals, which the writes through `data` can't
// change.
template<int order> void applyAll(const Poly2& poly, std::span<Coord> points) {
    double* data = &points.data()->x;
    const size_t count = points.size();
    const std::array<double, 10> a = poly.x, b = poly.y;
    const double x0 = poly.origin.x, y0 = poly.origin.y;
    vectorized([=] {
        for (size_t i = 0; i < count; ++i) {
            // Both coordinates are read before either is written, as the second polynomial needs
            // the old x as well.
            const double x = data[2 * i] - x0, y = data[2 * i + 1] - y0;
            const auto value = [=](const std::array<double, 10>& c) {
                if constexpr (order == 1) return c[0] + c[1] * x + c[2] * y;
                else if constexpr (order == 2) return c[0] + x * (c[1] + c[3] * x + c[4] * y) + y * (c[2] + c[5] * y);
                else
                    return c[0] + x * (c[1] + x * (c[3] + c[6] * x + c[7] * y) + y * (c[4] + c[8] * y)) +
                           y * (c[2] + y * (c[5] + c[9] * y));
            };
            data[2 * i] = value(a);
            data[2 * i + 1] = value(b);
        }
    });
}

// Shifts and scales points to values near 0 of size 1, which keeps the solver accurate.
struct Normalised {
    Coord middle;
    double scale = 1;
    // The longer side of the box becomes 2, so the values lie within -1 to 1. For x from 500000 to
    // 501000 and y from 4000000 to 4000800 the scale is 0.002, and the corner (501000, 4000800)
    // becomes (1, 0.8). Both axes share one scale, so a similarity stays one.
    explicit Normalised(std::span<const Coord> points) {
        Box2 box;
        for (const Coord p : points) box.add(p);
        middle = box.centre();
        const double size = std::max(box.width(), box.height());
        // If the points coincide, the size is 0 and the scale stays 1, which avoids a division by
        // zero.
        if (size > 0) scale = 2 / size;
    }
    Coord operator()(Coord p) const { return {(p.x - middle.x) * scale, (p.y - middle.y) * scale}; }
};

// The terms of the polynomial at each point.
Eigen::MatrixXd termsAt(std::span<const Coord> points, int order, const Normalised& normalised) {
    const auto count = static_cast<Eigen::Index>(points.size()),
               columns = static_cast<Eigen::Index>(Poly2::terms(order));
    std::array<double, 10> row{};
    Eigen::MatrixXd rows(count, columns);
    for (Eigen::Index i = 0; i < count; ++i) {
        const Coord p = normalised(points[static_cast<size_t>(i)]);
        polynomialRow(order, p.x, p.y, row.data());
        for (Eigen::Index k = 0; k < columns; ++k) rows(i, k) = row[static_cast<size_t>(k)];
    }
    return rows;
}

// With the rows split into Q and R, the value at a point with terms t is t · R⁻¹ · Qᵀ · values. As
// Q doesn't lengthen anything, the length of t · R⁻¹ tells how strongly errors of the points come
// through. For the four corners of a square and the first order, it is 0.71 halfway along a side
// and 0.5 in the middle, so the result is 0.71.
double errorGrowthAmong(std::span<const Coord> points, int order) {
    const Normalised normalised(points);
    const Eigen::MatrixXd rows = termsAt(points, order, normalised);
    const Eigen::Index columns = rows.cols();
    // With fewer points than terms the fit has no single solution, and the triangle below couldn't
    // take its `columns` rows.
    if (rows.rows() < columns) return INFINITY;
    // The triangle of the QR decomposition has the rank of all rows, so that this fails where a fit fails.
    const Eigen::MatrixXd triangle = rows.householderQr().matrixQR().topRows(columns).triangularView<Eigen::Upper>();
    Eigen::MatrixXd spread = Eigen::MatrixXd::Identity(columns, columns);
    try {
        // Solving for the identity gives the inverse of the triangle.
        spread = leastSquares(triangle, spread);
    } catch (const Failure&) {
        return INFINITY;
    }
    const Triangulation net(points);
    const std::span<const int32_t> corners = net.corners();
    // Without a triangle there is no halfway point to judge, so the answer is infinite and not 0.
    double most = corners.empty() ? INFINITY : 0;
    Eigen::RowVectorXd terms(columns);
    // The corners come in threes, and the last of a triangle is joined with its first: 5 goes with
    // 3. An edge shared by two triangles is looked at twice, which doesn't change the maximum.
    for (size_t i = 0; i < corners.size(); ++i) {
        const Coord a = normalised(points[static_cast<size_t>(corners[i])]),
                    b = normalised(points[static_cast<size_t>(corners[i % 3 == 2 ? i - 2 : i + 1])]);
        polynomialRow(order, (a.x + b.x) / 2, (a.y + b.y) / 2, terms.data());
        most = std::max(most, (terms * spread).norm());
    }
    return most;
}

Eigen::MatrixXd solve(const Eigen::MatrixXd& rows, const Eigen::MatrixXd& values) {
    try {
        return leastSquares(rows, values);
    } catch (const Failure&) {
        fail(E_FAIL, "The points don't settle a transformation: they lie too much alike.");
    }
}

// The mean difference is the least squares solution of a shift: differences of 10 and 12 give 11.
// The other coefficients keep their defaults, those of the identity.
Poly2 fitShift(std::span<const Coord> from, std::span<const Coord> to) {
    Coord sum;
    for (size_t i = 0; i < from.size(); ++i) {
        sum.x += to[i].x - from[i].x;
        sum.y += to[i].y - from[i].y;
    }
    const auto count = static_cast<double>(from.size());
    Poly2 result{.order = Poly2::shift};
    result.x[0] = sum.x / count;
    result.y[0] = sum.y / count;
    return result;
}

// Solves for four unknowns: the shift s0 and s1, and c and d, with x' = s0 + c·x - d·y and y' = s1
// + d·x + c·y. Each pair gives one row in the upper half for x' and one in the lower half for y'.
Poly2 fitSimilarity(std::span<const Coord> from, std::span<const Coord> to) {
    const Normalised normalised(from);
    const auto count = static_cast<Eigen::Index>(from.size());
    Eigen::MatrixXd rows(2 * count, 4), values(2 * count, 1);
    for (Eigen::Index i = 0; i < count; ++i) {
        const Coord p = normalised(from[static_cast<size_t>(i)]), q = to[static_cast<size_t>(i)];
        rows.row(i) << 1, 0, p.x, -p.y;
        rows.row(count + i) << 0, 1, p.y, p.x;
        values(i, 0) = q.x;
        values(count + i, 0) = q.y;
    }
    const Eigen::MatrixXd s = solve(rows, values);
    // c and d were found per normalised unit; the factor turns them into values per unit of the
    // source.
    const double c = s(2, 0) * normalised.scale, d = s(3, 0) * normalised.scale;
    return {Poly2::similarity, normalised.middle, {s(0, 0), c, -d}, {s(1, 0), d, c}};
}

}  // namespace

void Poly2::apply(std::span<Coord> points) const {
    // A shift has to be tested for first, as its 0 is below 2 as well. A similarity, -4, takes the
    // formula of the first order.
    if (order == shift)
        for (Coord& p : points) p = {p.x + x[0], p.y + y[0]};
    else if (order < 2) applyAll<1>(*this, points);
    else if (order == 2) applyAll<2>(*this, points);
    else applyAll<3>(*this, points);
}

Poly2 Poly2::fit(int order, std::span<const Coord> from, std::span<const Coord> to) {
    if (from.size() != to.size() || from.size() < leastPoints(order)) fail(E_FAIL, "There are too few points.");
    if (order == shift) return fitShift(from, to);
    if (order == similarity) return fitSimilarity(from, to);
    const Normalised normalised(from);
    Eigen::MatrixXd values(to.size(), 2);
    for (size_t i = 0; i < to.size(); ++i) values.row(static_cast<Eigen::Index>(i)) << to[i].x, to[i].y;
    const Eigen::MatrixXd solution = solve(termsAt(from, order, normalised), values);
    Poly2 result{order, normalised.middle, {}, {}};
    // The degree of each term. As normalising multiplied x and y by the scale, a coefficient takes
    // the scale to the power of its degree: with 0.002, that of x² is multiplied by 0.000004. The
    // shift to the middle stays, as the origin of the result.
    constexpr int power[]{0, 1, 1, 2, 2, 2, 3, 3, 3, 3};
    for (Eigen::Index k = 0; k < solution.rows(); ++k) {
        const auto term = static_cast<size_t>(k);
        const double scale = std::pow(normalised.scale, power[term]);
        result.x[term] = solution(k, 0) * scale;
        result.y[term] = solution(k, 1) * scale;
    }
    return result;
}

double Poly2::errorGrowth(int order, std::span<const Coord> from, std::span<const Coord> to) {
    return std::max(errorGrowthAmong(from, order), errorGrowthAmong(to, order));
}

Poly2 Poly2::of(const Affine& t) { return {1, {}, {t.c, t.a, t.b}, {t.f, t.d, t.e}}; }

// Moves the origin into the constant terms. For x = 5 + 2·(x - 100), the constant becomes 5 - 200
// = -195.
Affine Poly2::affine() const {
    if (order > 1) fail(E_FAIL, "The polynomial isn't of the first order, so it is no affine transformation.");
    if (order == shift) return {1, 0, x[0], 0, 1, y[0]};
    return {x[1], x[2], x[0] - x[1] * origin.x - x[2] * origin.y, y[1], y[2], y[0] - y[1] * origin.x - y[2] * origin.y};
}

Poly2 Poly2::inverse() const {
    if (order > 1) fail(E_FAIL, "Only a polynomial of the first order has one for its inverse.");
    if (order == shift) return {shift, {}, {-x[0], 1, 0}, {-y[0], 0, 1}};
    // With the image of the origin as its own origin, the inverse leads back to the origin.
    const Affine back = Affine{x[1], x[2], 0, y[1], y[2], 0}.inverse();
    return {order, {x[0], y[0]}, {origin.x, back.a, back.b}, {origin.y, back.d, back.e}};
}

Poly2 Poly2::fromZero() const {
    // Multiplies out the powers of x + u and y + v and collects them by term. For (x - 10)², c[3]
    // is 1 and u is -10, so r[0] = 100, r[1] = -20 and r[3] = 1. Far from zero large terms nearly
    // cancel, so the sums are kept in long double and rounded once at the end.
    const auto expanded = [this](const std::array<double, 10>& c) {
        const long double u = -origin.x, v = -origin.y;  // x - origin is x + u
        std::array<long double, 10> r{};
        r[0] = c[0] + u * (c[1] + u * (c[3] + c[6] * u + c[7] * v) + v * (c[4] + c[8] * v)) +
               v * (c[2] + v * (c[5] + c[9] * v));
        r[1] = c[1] + 2 * c[3] * u + c[4] * v + 3 * c[6] * u * u + 2 * c[7] * u * v + c[8] * v * v;
        r[2] = c[2] + c[4] * u + 2 * c[5] * v + c[7] * u * u + 2 * c[8] * u * v + 3 * c[9] * v * v;
        r[3] = c[3] + 3 * c[6] * u + c[7] * v;
        r[4] = c[4] + 2 * c[7] * u + 2 * c[8] * v;
        r[5] = c[5] + c[8] * u + 3 * c[9] * v;
        // The terms of the third degree don't depend on the origin.
        for (size_t k = 6; k < 10; ++k) r[k] = c[k];
        std::array<double, 10> result{};
        for (size_t k = 0; k < 10; ++k) result[k] = static_cast<double>(r[k]);
        return result;
    };
    return order == shift ? *this : Poly2{order, {}, expanded(x), expanded(y)};
}

bool Poly2::isFinite() const {
    const auto all = [](const auto& values) {
        return std::all_of(values.begin(), values.end(), [](double v) { return std::isfinite(v); });
    };
    return all(x) && all(y) && std::isfinite(origin.x) && std::isfinite(origin.y);
}

}  // namespace vexa
