// Finds how strong some causes are that make images brighter or darker: light from one side, and the recorded exposures.
// How much a unit of each adds to every image is known. Whatever the causes leave unexplained should look as it mostly
// does: exposures are alike in photos taken soon after each other, and the ground in images that lie near each other.
#pragma once

#include <Eigen/Core>

namespace vexa {

constexpr Eigen::Index lightKinds = 6, recordedExposure = lightKinds, causeCount = lightKinds + 1;
using Causes = Eigen::Vector<double, causeCount>;  // the strength of each

// With a row for each image: a measured value, and what a unit of each cause adds to it.
struct CausedValues {
    Eigen::VectorXd measured;
    Eigen::Matrix<double, Eigen::Dynamic, causeCount> effects;
};

// `levels` tell how much brighter each image is than the others, and `ground` how bright the ground is that it shows. Both
// are fractions of the mean brightness. `breaks` between images are counted in photos, `distances` in halves of an image.
Causes likelyCauses(const CausedValues& levels, const CausedValues& ground, const Eigen::MatrixXd& breaks,
                    const Eigen::MatrixXd& distances);

}  // namespace vexa
