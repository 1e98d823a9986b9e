#include "color/points/steady_drift.h"

#include <Eigen/Eigenvalues>

#include <algorithm>

namespace vexa {

void removeDrift(std::vector<double>& values, const std::vector<Eigen::Vector2d>& middles,
                 const std::vector<int32_t>& groups, const std::vector<bool>& isFixed) {
    std::vector<std::vector<size_t>> members(groups.size());
    for (size_t image = 0; image < values.size(); ++image) members[static_cast<size_t>(groups[image])].push_back(image);
    for (const std::vector<size_t>& images : members) {
        const auto count = static_cast<Eigen::Index>(images.size());
        constexpr Eigen::Index leastImages = 5;
        if (count < leastImages || std::ranges::any_of(images, [&](size_t image) { return isFixed[image]; })) continue;
        Eigen::MatrixXd places(count, 2);
        Eigen::VectorXd own(count);
        for (Eigen::Index row = 0; row < count; ++row) {
            const size_t image = images[static_cast<size_t>(row)];
            places.row(row) = middles[image].transpose();
            own[row] = values[image];
        }
        places.rowwise() -= places.colwise().mean().eval();
        own.array() -= own.mean();
        // Any two strips of a flight differ steadily across it, whatever the reason. So nothing is removed across a map that is
        // so narrow that images on both of its sides overlap.
        places *= Eigen::SelfAdjointEigenSolver<Eigen::Matrix2d>(places.transpose() * places).eigenvectors();
        Eigen::VectorXd steady = Eigen::VectorXd::Zero(count);
        for (const auto axis : places.colwise()) {
            constexpr double imageWidth = 2;
            const Eigen::VectorXd growth = axis * (axis.dot(own) / std::max(axis.squaredNorm(), 1e-12));
            if (axis.maxCoeff() - axis.minCoeff() > imageWidth) steady += growth;
            else own -= growth;
        }
        // Where half of a map differs from the other half, as photos of two days do, a plane leaves a fifth of the variance or
        // more. Where it leaves more than half of that, less and less is taken for steady growth. The variance allows for
        // the plane's three numbers, because any few values lie near some plane.
        // bench/colors.py tells which mosaics a change of these limits makes worse.
        const double rest = (own - steady).squaredNorm() / static_cast<double>(count - 3) /
                            std::max(own.squaredNorm() / static_cast<double>(count - 1), 1e-12);
        const double share = std::clamp(2 - 10 * rest, 0.0, 1.0);
        for (Eigen::Index row = 0; row < count; ++row) values[images[static_cast<size_t>(row)]] -= share * steady[row];
    }
}

}  // namespace vexa
