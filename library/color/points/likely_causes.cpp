#include "color/points/likely_causes.h"

#include <Eigen/Cholesky>

#include <array>
#include <cmath>
#include <initializer_list>
#include <vector>

namespace vexa {
namespace {

// bench/colors.py tells which mosaics a change of the numbers below makes worse.

using CauseSquares = Eigen::Matrix<double, causeCount, causeCount>;

// The logarithm of the probability of some values. It depends on the causes like a parabola:
// constant + causes · slope - causes · curvature · causes / 2.
struct Likelihood {
    double constant;
    Causes slope;
    CauseSquares curvature;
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
    const Eigen::Index images = values.measured.size(), meanColumn = 1 + causeCount;
    Eigen::MatrixXd columns(images, meanColumn + 1);
    columns << values.measured, values.effects, Eigen::VectorXd::Ones(images);
    std::vector<Likelihood> likelihoods;
    for (const double reach : reaches)
        for (const Shared& shared : sharedParts)
            for (const double own : {0.003, 0.01, 0.03, 0.1}) {
                Eigen::MatrixXd covariance = shared.variation * shared.variation * (-distances / reach).array().exp();
                covariance.diagonal().array() += own * own;
                const Eigen::LLT<Eigen::MatrixXd> root(covariance);
                // Combines the images so that each row varies by 1, independently of the others.
                const Eigen::MatrixXd independent = root.matrixL().solve(columns);
                Eigen::MatrixXd squares = independent.transpose() * independent;
                // Any mean is as likely as another, so it tells nothing of the causes.
                const Eigen::VectorXd mean = squares.col(meanColumn);
                squares -= mean * mean.transpose() / mean[meanColumn];
                likelihoods.push_back(
                    {shared.logProbability - squares(0, 0) / 2 - root.matrixLLT().diagonal().array().log().sum() -
                         std::log(mean[meanColumn]) / 2,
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
        // What is usual depends on the causes like a parabola, too.
        Causes usualCurvature = Causes::Constant(1 / (strength * strength)), usualSlope = Causes::Zero();
        usualCurvature[recordedExposure] = 1 / (toneSpread * toneSpread);
        usualSlope[recordedExposure] = usualTone * usualCurvature[recordedExposure];
        for (const Likelihood& levels : ofLevels)
            for (const Likelihood& ground : ofGround) {
                const Eigen::LLT<CauseSquares> root(levels.curvature + ground.curvature +
                                                    CauseSquares(usualCurvature.asDiagonal()));
                const Causes slope = levels.slope + ground.slope + usualSlope, causes = root.solve(slope);
                // The logarithm of this combination's probability, whatever the causes are.
                const double fit = std::log(probability) + levels.constant + ground.constant + causes.dot(slope) / 2 +
                                   usualCurvature.array().log().sum() / 2 -
                                   root.matrixLLT().diagonal().array().log().sum();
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
    // Exposures seldom change much from strip to strip, while the ground may well be darker at one end. Automatic cameras
    // make bright ground darker, by half or all that it is brighter: only without that do exposures vary by themselves.
    std::vector<Likelihood> ofLevels;
    for (const auto& [automatic, logProbability] : {std::pair(0.0, 0.0), std::pair(0.5, -2.0), std::pair(1.0, -2.0)}) {
        const CausedValues exposures{levels.measured + automatic * ground.measured,
                                     levels.effects + automatic * ground.effects};
        for (Likelihood& one :
             likelihoodsOf(exposures, breaks, {4, 16, 64}, {{0, 0}, {0.02, -2}, {0.06, -4}, {0.2, -6}})) {
            one.constant += logProbability;
            ofLevels.push_back(one);
        }
    }
    return meanCauses(ofLevels,
                      likelihoodsOf(ground, distances, {16, 64}, {{0, 0}, {0.02, 0}, {0.06, 0}, {0.2, 0}, {0.6, 0}}));
}

}  // namespace vexa
