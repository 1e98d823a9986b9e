// The orientation of a second camera relative to a first one, from points that both see, however flat the ground is.
// The points don't tell how far the cameras were apart: the distance is 1.
#pragma once

#include "adjustment_engine/block.h"

#include <Eigen/Core>

namespace vexa {

struct SeenTwice {
    Coord from, to;  // directions, x / z and y / z
};

struct RelativePose {  // a model for `robustFit` (matching/robust_fit.h)
    using Observation = SeenTwice;
    static constexpr size_t needed = 5;

    Eigen::Matrix3d rotation;  // from the first camera's axes to the second's
    Eigen::Vector3d shift;     // the centre of the first camera, along the second's axes
    Eigen::Matrix3d essential;

    double distance(const SeenTwice& seen) const;  // the Sampson distance; infinite where the rays meet behind a camera
    static std::vector<RelativePose> through(std::span<const SeenTwice> five);
};

}  // namespace vexa
