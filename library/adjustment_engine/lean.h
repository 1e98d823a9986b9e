// Whether a block lies aslant. How it is tilted follows from the heights that its images tell, and those of a receiver may drift by more
// than a flight is wide. All images then look aside, to one side of the map whatever their headings, and the ground leans along with
// them: it is level once they look as they said that they do.
#pragma once

#include "adjustment_engine/bundle.h"

#include <Eigen/Core>

namespace vexa {

// The turn about the map's axes, in radians, that sets the block upright; none where it stands so. The ground has to be so many times as
// level then.
std::optional<Eigen::Vector3d> leanOf(const Block& block, const std::vector<KnownTurn>& told, double times = 2);

void setUpright(Block& block, const Eigen::Vector3d& lean);

// What an image tells, but for its heading: that is the one that it has by now.
Eigen::Matrix3d withHeadingOf(const Rotation& now, const Rotation& told);

}  // namespace vexa
