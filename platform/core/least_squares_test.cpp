/*
 * Tests the solvers by round trips: values are computed from known coefficients or unknowns, and
 * the solution must reproduce them. Systems that leave an unknown open must throw.
 */
#include "platform/core/least_squares.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace vexa {
namespace {

TEST(LeastSquares, PolynomialsComeBackFromMapCoordinates) {
    for (int order = 0; order <= 4; ++order) {
        const int terms = polynomialTerms(order);
        std::mt19937 random(7);
        std::uniform_real_distribution<double> east(0, 3000), north(0, 2000), any(-1, 1);
        Eigen::MatrixXd wanted(terms, 2);
        for (double& value : wanted.reshaped()) value = any(random);
        // Order 4 has 15 terms, so 60 places overdetermine every order tried here.
        std::vector<double> x(60), y(60);
        Eigen::MatrixXd values(60, 2);
        Eigen::VectorXd row(terms);
        // The return type is explicit so that the product is computed at once; as an expression it
        // would still refer to `row`, which the next call overwrites.
        const auto at = [&](double px, double py, const Eigen::MatrixXd& coefficients) -> Eigen::RowVectorXd {
            polynomialRow(order, px, py, row.data());
            return row.transpose() * coefficients;
        };
        for (size_t i = 0; i < 60; ++i) {
            x[i] = 400 + east(random);
            y[i] = 5000 + north(random);
            values.row(static_cast<Eigen::Index>(i)) = at(x[i], y[i], wanted);
        }
        const Eigen::MatrixXd found = fitPolynomial(order, x, y, values);
        const Eigen::RowVectorXd expected = at(1234, 5678, wanted), got = at(1234, 5678, found);
        EXPECT_LT((expected - got).norm(), 1e-9 * (1 + expected.norm())) << order;
    }
}

TEST(LeastSquares, WhatTheEquationsDontSettleIsAnError) {
    const std::vector<double> x{0, 1, 2, 3}, y{0, 2, 4, 6};  // on a line
    EXPECT_THROW(fitPolynomial(1, x, y, Eigen::VectorXd::Ones(4)), std::exception);
    NormalEquations sums(2);
    // u + 2v = 3 alone leaves a line of solutions; 10u - 10v = 0 then settles both at 1.
    sums.add(Eigen::Vector2d(1, 2), 3);
    EXPECT_THROW(sums.solve(), std::exception);
    sums.add(Eigen::Vector2d(10, -10), 0, 2);
    EXPECT_LT((sums.solve() - Eigen::Vector2d(1, 1)).norm(), 1e-9);
}

}  // namespace
}  // namespace vexa
