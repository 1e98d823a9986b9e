// Resection: finds where a camera stood from points whose places are known.
#pragma once

#include "adjustment_engine/block.h"

#include <Eigen/Core>

namespace vexa {

struct SeenPlace {
    Coord direction;  // x / z, y / z
    Vector3 place;
};

struct CameraPose {  // a model for `robustFit` (matching/robust_fit.h)
    using Observation = SeenPlace;
    static constexpr size_t needed = 3;

    Eigen::Matrix3d rotation;  // from the map's axes to the camera's
    Eigen::Vector3d shift;     // the origin of the places, along the camera's axes

    double distance(const SeenPlace& seen) const;  // in units of the directions; infinite behind the camera
    static std::vector<CameraPose> through(std::span<const SeenPlace> three);
    bool refine(std::span<const SeenPlace> seenPlaces);  // moves to the pose nearby that fits best
};

}  // namespace vexa
