// How a second camera stood beside a first one, known from what both see alone, however flat the ground is. How far away it was stays
// open: the way between them has the length 1.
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
    Eigen::Vector3d shift;     // of the first camera, along the second's axes
    Eigen::Matrix3d essential;

    double distance(
        const SeenTwice& seen) const;  // in units of the directions; infinite where the rays meet behind a camera
    static std::vector<RelativePose> through(std::span<const SeenTwice> five);
};

}  // namespace vexa
