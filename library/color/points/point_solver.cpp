#include "color/points/point_equations.h"
#include "platform/com/error.h"

#include <Eigen/IterativeLinearSolvers>

namespace vexa {

std::vector<PointColors> PointEquations::solve(const std::function<void()>& ask) const {
    std::vector<Eigen::Triplet<double>> entries;
    for (const auto& [place, block] : blocks_)
        for (Eigen::Index row = 0; row < terms_; ++row)
            for (Eigen::Index column = 0; column < terms_; ++column)
                entries.emplace_back(terms_ * place.first + row, terms_ * place.second + column, block(row, column));
    Eigen::SparseMatrix<double> normals(sums_.size(), sums_.size());
    normals.setFromTriplets(entries.begin(), entries.end());

    // Conjugate gradients need a few hundred steps at most, while a direct factorisation of a large block would need
    // far more memory than the matrix itself.
    Eigen::ConjugateGradient<Eigen::SparseMatrix<double>, Eigen::Lower> solver(normals);
    solver.setTolerance(1e-10);
    solver.setMaxIterations(200);
    Eigen::VectorXd solution = Eigen::VectorXd::Zero(sums_.size());
    for (int rounds = 0; rounds == 0 || (solver.info() == Eigen::NoConvergence && rounds < 50); ++rounds) {
        ask();
        solution = solver.solveWithGuess(sums_, solution).eval();
    }
    if (solver.info() != Eigen::Success) fail(E_FAIL, "The colours of the images can't be adjusted.");
    std::vector<PointColors> colors;
    for (Eigen::Index image = 0; image < images(); ++image)
        colors.emplace_back(solution.segment(terms_ * image, terms_));
    return colors;
}

}  // namespace vexa
