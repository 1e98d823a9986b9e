// Solves systems of linear equations, exact or overdetermined. Systems without a unique solution raise E_INVALIDARG
// instead of giving arbitrary numbers; `errorText` is the text of the error.
#pragma once

#include <Eigen/Core>

#include <span>

namespace vexa {

// Minimises the squares of rows * unknowns - values. The result has a column for each column of `values`.
Eigen::MatrixXd leastSquares(const Eigen::MatrixXd& rows, const Eigen::MatrixXd& values,
                             const char* errorText = "The equations don't settle all unknowns.");

// Solves matrix * unknowns = values for a symmetric matrix, such as that of normal equations.
Eigen::MatrixXd solveSymmetric(const Eigen::MatrixXd& matrix, const Eigen::MatrixXd& values,
                               const char* errorText = "The equations don't settle all unknowns.");

// Least squares by normal equations: each equation is added to a matrix of the size of the unknowns and needn't be
// kept. This halves the number of exact digits, so scale the unknowns to a similar size.
class NormalEquations {
public:
    explicit NormalEquations(int unknowns)
        : matrix_(Eigen::MatrixXd::Zero(unknowns, unknowns)), values_(Eigen::VectorXd::Zero(unknowns)) {}
    void add(const Eigen::Ref<const Eigen::VectorXd>& row, double value, double weight = 1) {
        matrix_.selfadjointView<Eigen::Lower>().rankUpdate(row, weight);
        values_ += row * (value * weight);
    }
    Eigen::VectorXd solve(const char* errorText = "The equations don't settle all unknowns.") const {
        return solveSymmetric(matrix_.selfadjointView<Eigen::Lower>(), values_, errorText);
    }

private:
    Eigen::MatrixXd matrix_;
    Eigen::VectorXd values_;
};

// The number of terms of a polynomial in x and y. Their order is 1, x, y, x², xy, y², x³, x²y, xy², y³ ...
constexpr int polynomialTerms(int order) { return (order + 1) * (order + 2) / 2; }
void polynomialRow(int order, double x, double y, double* terms);

// Fits a polynomial to each column of `values` at the given places, and gives a column of coefficients for each.
// Inside, the coordinates are scaled to -1 .. 1, since powers of map coordinates would lose all digits; the
// coefficients are for the original coordinates.
Eigen::MatrixXd fitPolynomial(int order, std::span<const double> x, std::span<const double> y,
                              const Eigen::MatrixXd& values);

}  // namespace vexa
