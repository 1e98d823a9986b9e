/*
 * Solves linear systems by a pivoted QR factorisation or, for symmetric ones, by LDLT, and refuses
 * those whose pivots show that some unknown isn't settled. `fitPolynomial` builds on the former:
 * it scales the coordinates, lets `polynomialRow` write an equation for each place, solves, and
 * expands the scaled powers back into the original coordinates. The order of terms in
 * `polynomialRow` and `termOf` must stay the same.
 */
#include "platform/core/least_squares.h"

#include "platform/com/error.h"

#include <Eigen/Dense>

#include <algorithm>

namespace vexa {
namespace {

constexpr double leastPivot = 1e-10;  // relative to the largest pivot

// Maps values linearly to -1 .. 1.
struct Scale {
    // Needs at least one value. For 400 .. 3400 the factor is 2 / 3000 and 1900 goes to 0; if all
    // values are equal, the factor stays 1 and they go to 0.
    explicit Scale(std::span<const double> all) {
        const auto [least, most] = std::minmax_element(all.begin(), all.end());
        if (*most > *least) factor = 2 / (*most - *least);
        offset = -(*least + (*most - *least) / 2) * factor;
    }
    double operator()(double value) const { return factor * value + offset; }
    double factor = 1, offset = 0;
};

// Expands (factor * v + offset)^n into coefficients of the powers of v.
Eigen::VectorXd powerOf(const Scale& scale, int n) {
    // Multiplies by (factor * v + offset) n times in place. k runs downwards because result(k - 1)
    // must still belong to the power before. For (2v + 3)^2 the coefficients go from 1 to 3, 2 and
    // then to 9, 12, 4.
    Eigen::VectorXd result = Eigen::VectorXd::Zero(n + 1);
    result(0) = 1;
    for (int power = 1; power <= n; ++power)
        for (int k = power; k >= 0; --k) result(k) = result(k) * scale.offset + (k ? result(k - 1) * scale.factor : 0);
    return result;
}

// x y² has the six terms up to degree 2 before it and is the third of its own degree: 6 + 2 = 8.
int termOf(int xPower, int yPower) { return polynomialTerms(xPower + yPower - 1) + yPower; }

}  // namespace

Eigen::MatrixXd leastSquares(const Eigen::MatrixXd& rows, const Eigen::MatrixXd& values, const char* errorText) {
    if (rows.rows() != values.rows()) fail(E_INVALIDARG, "The numbers of equations and values differ.");
    Eigen::ColPivHouseholderQR<Eigen::MatrixXd> solver(rows);
    solver.setThreshold(leastPivot);
    // The rank is also too low when there are fewer equations than unknowns.
    if (!rows.allFinite() || !values.allFinite() || solver.rank() < rows.cols()) fail(E_INVALIDARG, errorText);
    return solver.solve(values);
}

Eigen::MatrixXd solveSymmetric(const Eigen::MatrixXd& matrix, const Eigen::MatrixXd& values, const char* errorText) {
    if (matrix.rows() != matrix.cols() || matrix.rows() != values.rows())
        fail(E_INVALIDARG, "A symmetric system has as many equations as unknowns.");
    if (!matrix.allFinite() || !values.allFinite()) fail(E_INVALIDARG, errorText);
    // Unknowns of very different size are scaled so that the diagonal is 1. Small pivots then mean that equations are
    // missing.
    const Eigen::VectorXd size = matrix.diagonal().cwiseAbs().cwiseSqrt();
    if ((size.array() == 0).any()) fail(E_INVALIDARG, errorText);
    const Eigen::VectorXd scale = size.cwiseInverse();
    const Eigen::LDLT<Eigen::MatrixXd> solver(scale.asDiagonal() * matrix * scale.asDiagonal());
    const Eigen::VectorXd pivots = solver.vectorD().cwiseAbs();
    // The comparison is negated so that one with NaN counts as a failure.
    if (solver.info() != Eigen::Success || !(pivots.minCoeff() > 1e-14 * pivots.maxCoeff()))
        fail(E_INVALIDARG, errorText);
    return scale.asDiagonal() * solver.solve(scale.asDiagonal() * values);
}

void polynomialRow(int order, double x, double y, double* terms) {
    *terms = 1;
    // Terms of each degree follow from the degree before: each term times x, and the last one times y.
    for (int degree = 1; degree <= order; ++degree) {
        // The degree before has `degree` terms: from x, y come x², xy and then y².
        const double* before = terms;
        terms += degree;
        for (int i = 0; i < degree; ++i) terms[i] = before[i] * x;
        terms[degree] = before[degree - 1] * y;
    }
}

Eigen::MatrixXd fitPolynomial(int order, std::span<const double> x, std::span<const double> y,
                              const Eigen::MatrixXd& values) {
    const int terms = polynomialTerms(order);
    const auto count = static_cast<Eigen::Index>(x.size());
    if (order < 0 || x.empty() || x.size() != y.size())
        fail(E_INVALIDARG, "A polynomial needs an order and places with two coordinates.");
    const Scale scaleX(x), scaleY(y);
    // Stored by rows, so that `polynomialRow` can write each equation straight into its place.
    Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor> rows(count, terms);
    for (Eigen::Index i = 0; i < count; ++i)
        polynomialRow(order, scaleX(x[static_cast<size_t>(i)]), scaleY(y[static_cast<size_t>(i)]), rows.row(i).data());
    const Eigen::MatrixXd scaledCoefficients =
        leastSquares(rows, values, "There are too few points for the polynomial, or they lie on a curve.");

    Eigen::MatrixXd result = Eigen::MatrixXd::Zero(terms, values.cols());
    for (int p = 0; p <= order; ++p)
        for (int q = 0; p + q <= order; ++q) {
            // A scaled term of powers p and q adds to each term x^i y^j with i <= p and j <= q.
            const Eigen::VectorXd inX = powerOf(scaleX, p), inY = powerOf(scaleY, q);
            for (int i = 0; i <= p; ++i)
                for (int j = 0; j <= q; ++j)
                    result.row(termOf(i, j)) += scaledCoefficients.row(termOf(p, q)) * (inX(i) * inY(j));
        }
    return result;
}

}  // namespace vexa
