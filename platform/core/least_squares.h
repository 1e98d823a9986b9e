// Systems of linear equations, with more equations than unknowns or with as many. What the equations don't settle is an
// error (E_INVALIDARG), never a wild result; `about` says to the reader what is missing.
#pragma once

#include <Eigen/Core>

#include <span>

namespace vexa {

// The unknowns that leave the smallest squares of rows * unknowns - values; a column for each column of values.
Eigen::MatrixXd leastSquares(const Eigen::MatrixXd& rows, const Eigen::MatrixXd& values,
                             const char* about = "The equations don't settle all unknowns.");

// For a symmetric matrix, such as normal equations.
Eigen::MatrixXd solveSymmetric(const Eigen::MatrixXd& matrix, const Eigen::MatrixXd& values,
                               const char* about = "The equations don't settle all unknowns.");

// Least squares over any number of equations in the room of the unknowns alone: each is added and forgotten. It costs
// half of the digits, so scale the unknowns to a like size.
class NormalEquations {
public:
    explicit NormalEquations(int unknowns)
        : matrix_(Eigen::MatrixXd::Zero(unknowns, unknowns)), values_(Eigen::VectorXd::Zero(unknowns)) {}
    void add(const Eigen::Ref<const Eigen::VectorXd>& row, double value, double weight = 1) {
        matrix_.selfadjointView<Eigen::Lower>().rankUpdate(row, weight);
        values_ += row * (value * weight);
    }
    Eigen::VectorXd solve(const char* about = "The equations don't settle all unknowns.") const {
        return solveSymmetric(matrix_.selfadjointView<Eigen::Lower>(), values_, about);
    }

private:
    Eigen::MatrixXd matrix_;
    Eigen::VectorXd values_;
};

// A polynomial in x and y has these terms: 1, x, y, x², xy, y², x³, x²y, xy², y³ ...
constexpr int polynomialTerms(int order) { return (order + 1) * (order + 2) / 2; }
void polynomialRow(int order, double x, double y, double* terms);

// The polynomials that come closest to the columns of `values` at the given places: a column of coefficients each. The
// fit runs on places brought to a size near 1, as powers of map coordinates leave no digits; the coefficients are for the
// coordinates as they were given.
Eigen::MatrixXd fitPolynomial(int order, std::span<const double> x, std::span<const double> y,
                              const Eigen::MatrixXd& values);

}  // namespace vexa
