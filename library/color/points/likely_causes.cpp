#include "color/points/likely_causes.h"

#include <Eigen/Cholesky>

#include <array>
#include <cmath>
#include <initializer_list>
#include <vector>

namespace vexa {
namespace {

using CauseSquares = Eigen::Matrix<double, causeCount, causeCount>;

// The logarithm of the probability of some values, as a function of their causes: constant + causes · sums - causes ·
// squares · causes / 2.
struct Likelihood {
    double constant;
    Causes sums;
    CauseSquares squares;
};

// How much values may vary together in near images, and the logarithm of the probability of that.
struct Shared {
    double variation, logProbability;
};

// Values vary by chance, and by a part that is alike in near images (a Gaussian process). How much they vary, and up to
// which distance images are near (`reaches`), is unknown: there is a result for each combination.
std::vector<Likelihood> likelihoodsOf(const CausedValues& values, const Eigen::MatrixXd& distances,
                                      std::initializer_list<double> reaches,
                                      std::initializer_list<Shared> sharedParts) {
    Eigen::MatrixXd columns(values.rows(), causeCount + 2);
    columns << values, Eigen::VectorXd::Ones(values.rows());
    std::vector<Likelihood> likelihoods;
    for (const double reach : reaches)
        for (const Shared& shared : sharedParts)
            for (const double own : {0.003, 0.01, 0.03, 0.1}) {
                Eigen::MatrixXd covariance = shared.variation * shared.variation * (-distances / reach).array().exp();
                covariance.diagonal().array() += own * own;
                const Eigen::LLT<Eigen::MatrixXd> root(covariance);
                const Eigen::MatrixXd white = root.matrixL().solve(columns);
                Eigen::MatrixXd squares = white.transpose() * white;
                // The mean is unknown.
                const Eigen::VectorXd mean = squares.col(causeCount + 1);
                squares -= mean * mean.transpose() / mean[causeCount + 1];
                likelihoods.push_back(
                    {shared.logProbability - squares(0, 0) / 2 - root.matrixLLT().diagonal().array().log().sum() -
                         std::log(mean[causeCount + 1]) / 2,
                     squares.block<causeCount, 1>(1, 0), squares.block<causeCount, causeCount>(1, 1)});
            }
    return likelihoods;
}

// The mean of the causes over all combinations, weighted by the probability of each.
Causes meanCauses(const std::vector<Likelihood>& ofLevels, const std::vector<Likelihood>& ofGround) {
    // Brightness grows about with the square root of recorded exposures.
    constexpr double usualTone = 0.5, toneSpread = 0.5;
    // How strong light may be, and how probable that is.
    constexpr std::array<std::pair<double, double>, 4> usualLight{{{1e-4, 0.7}, {0.01, 0.1}, {0.03, 0.1}, {0.1, 0.1}}};
    Causes sum = Causes::Zero();
    double weights = 0, best = -INFINITY;
    for (const auto& [strength, probability] : usualLight) {
        Causes precision = Causes::Constant(1 / (strength * strength)), expected = Causes::Zero();
        precision[lightKinds] = 1 / (toneSpread * toneSpread);
        expected[lightKinds] = usualTone * precision[lightKinds];
        for (const Likelihood& levels : ofLevels)
            for (const Likelihood& ground : ofGround) {
                const Eigen::LLT<CauseSquares> root(levels.squares + ground.squares +
                                                    CauseSquares(precision.asDiagonal()));
                const Causes sums = levels.sums + ground.sums + expected, causes = root.solve(sums);
                const double fit = std::log(probability) + levels.constant + ground.constant + causes.dot(sums) / 2 +
                                   precision.array().log().sum() / 2 - root.matrixLLT().diagonal().array().log().sum();
                if (fit > best) {  // weights are relative to the best fit, as they would be too small for a number
                    sum *= std::exp(best - fit);
                    weights *= std::exp(best - fit);
                    best = fit;
                }
                sum += std::exp(fit - best) * causes;
                weights += std::exp(fit - best);
            }
    }
    return sum / weights;
}

}  // namespace

Causes likelyCauses(const CausedValues& levels, const CausedValues& ground, const Eigen::MatrixXd& breaks,
                    const Eigen::MatrixXd& distances) {
    // Exposures seldom change much from strip to strip, while the ground may well be darker at one end. Cameras may set
    // them by the ground: then only what the levels are beyond that varies by itself.
    std::vector<Likelihood> ofLevels;
    for (const auto& [automatic, logProbability] : {std::pair(0.0, 0.0), std::pair(0.5, -2.0), std::pair(1.0, -2.0)})
        for (Likelihood& one : likelihoodsOf(levels + automatic * ground, breaks, {4, 16, 64},
                                             {{0, 0}, {0.02, -2}, {0.06, -4}, {0.2, -6}})) {
            one.constant += logProbability;
            ofLevels.push_back(one);
        }
    return meanCauses(ofLevels,
                      likelihoodsOf(ground, distances, {16, 64}, {{0, 0}, {0.02, 0}, {0.06, 0}, {0.2, 0}, {0.6, 0}}));
}

}  // namespace vexa
