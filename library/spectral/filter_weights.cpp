/*
 * Computes matched filter weights for several targets with one pseudo-inverse. Bands whose row and
 * column are practically zero are removed first, the reduced matrix is inverted, and the result is
 * multiplied by all targets at once. Each target's weights are then scaled as `method` demands and
 * written back to their places among all bands, where removed bands keep weight 0 and flag 0.
 */
#include "spectral/filter_weights.h"

#include <vexa/spectral.h>

#include "platform/com/error.h"

#include <Eigen/Eigenvalues>
#include <Eigen/QR>

namespace vexa {
namespace {

using Matrix = Eigen::MatrixXd;
// Serves both as a factor for the largest value and as an absolute lower bound: a maximum of 100
// gives a tolerance of 1e-10, a maximum of 0.01 still gives 1e-12.
constexpr double minTolerance = 1e-12;

// Inverts the eigenvalues and keeps the eigenvectors, so the matrix must be symmetric. Eigenvalues
// up to the tolerance, including negative ones, become 0 instead of huge reciprocals: 4 and 0 turn
// into 0.25 and 0.
Matrix pseudoInverse(const Matrix& matrix) {
    const Eigen::SelfAdjointEigenSolver<Matrix> solver(matrix);
    if (solver.info() != Eigen::Success) return matrix.completeOrthogonalDecomposition().pseudoInverse();
    const auto& values = solver.eigenvalues();
    const double tolerance = std::max(minTolerance, minTolerance * values.maxCoeff());
    const Eigen::VectorXd inverse = values.unaryExpr([=](double value) { return value > tolerance ? 1 / value : 0; });
    return solver.eigenvectors() * inverse.asDiagonal() * solver.eigenvectors().transpose();
}

}  // namespace

FilterWeights filterWeights(std::span<const double> matrix, std::span<const double> targets, int32_t bandCount,
                            int32_t method) {
    // Eigen stores columns contiguously, so each target becomes a column. `matrix` must hold
    // bandCount * bandCount numbers; as it is symmetric, the order of rows and columns doesn't
    // matter.
    const Eigen::Map<const Matrix> fullMatrix(matrix.data(), bandCount, bandCount),
        spectra(targets.data(), bandCount, static_cast<Eigen::Index>(targets.size()) / bandCount);
    if (!fullMatrix.allFinite()) fail(E_INVALIDARG, "The matrix holds values that aren't finite.");
    const double tolerance = std::max(minTolerance, minTolerance * fullMatrix.cwiseAbs().maxCoeff());

    std::vector<Eigen::Index> keptBands;
    for (Eigen::Index band = 0; band < bandCount; ++band)
        if (std::max(fullMatrix.row(band).cwiseAbs().maxCoeff(), fullMatrix.col(band).cwiseAbs().maxCoeff()) >
            tolerance)
            keptBands.push_back(band);
    if (keptBands.empty()) fail(E_FAIL, "No band of the matrix carries anything.");

    // NaN, infinite and negligible target values become 0 and so contribute nothing to the
    // response. UnitVariancePositive treats negative values the same way.
    const auto counts = [&](double value) {
        return std::isfinite(value) && (method == UnitVariancePositive ? value : std::abs(value)) > tolerance;
    };
    const auto allTargets = Eigen::seqN(Eigen::Index{0}, spectra.cols());
    const Matrix x = spectra(keptBands, allTargets).unaryExpr([&](double value) { return counts(value) ? value : 0; });
    const Matrix y = pseudoInverse(fullMatrix(keptBands, keptBands)) * x;

    FilterWeights result{std::vector<double>(targets.size()), std::vector<int32_t>(targets.size())};
    for (Eigen::Index target = 0; target < x.cols(); ++target) {
        // This is x' inv(M) x. Dividing the weights by its root gives the filter output unit
        // variance; dividing by the value itself makes the filter answer the target with 1. For M
        // = 4 and x = 4, y is 1 and the response 4, so the weight is 0.5 or 0.25.
        const double response = x.col(target).dot(y.col(target));
        const bool usable =
            std::isfinite(response) && (method == UnitResponse ? std::abs(response) : response) > tolerance;
        const double scale = method == UnitResponse ? response : std::sqrt(response);
        for (size_t i = 0; i < keptBands.size(); ++i) {
            const auto row = static_cast<Eigen::Index>(i);
            // `y` can be non-zero here even though the target has no value in this band, so the
            // band has to be skipped explicitly.
            if (x(row, target) == 0) continue;
            const auto place = static_cast<size_t>(target * bandCount + keptBands[i]);
            result.weights[place] = usable ? y(row, target) / scale : 0;
            // The flag is set even if the response is unusable and the weight therefore 0.
            result.usedBands[place] = 1;
        }
    }
    return result;
}

}  // namespace vexa
