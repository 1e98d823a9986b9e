// Finds out whether a block is tilted as a whole. Its tilt follows from the recorded heights of its images, and those
// of a receiver may drift by more than a flight is wide. All cameras then look to the same side of the map, whatever
// their headings, and the ground slopes. It becomes level once the cameras look where their recorded angles say.
#pragma once

#include "adjustment_engine/bundle.h"

#include <Eigen/Core>

namespace vexa {

// The rotation about the map's axes, in radians, that sets the block upright. None when the block isn't tilted: the
// rotation must make the ground `times` as level as it is.
std::optional<Eigen::Vector3d> leanOf(const Block& block, const std::vector<KnownTurn>& told, double times = 2);

// The rotation about the map's axes that makes a single image look where it was recorded, whatever its heading.
Eigen::Vector3d leanOf(const BlockImage& image, const KnownTurn& told);

void setUpright(Block& block, const Eigen::Vector3d& lean);

// The recorded orientation of an image, turned to its current heading.
Eigen::Matrix3d withHeadingOf(const Rotation& now, const Rotation& told);

}  // namespace vexa
