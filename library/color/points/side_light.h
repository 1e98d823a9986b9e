// Decides whether light from one side explains a rise in brightness over many images. Such light makes every image
// brighter on that side, and overlaps alone can't distinguish it from exposures that rise from image to image.
#pragma once

#include "color/points/point_adjustment.h"

namespace vexa {

// The weight of the constraint that keeps the common slope small, relative to that for even levels and at most `maxWeight`.
Eigen::Matrix2d holdOfLight(const std::vector<Eigen::Vector2d>& middles, double share, double maxWeight);

// Mean squared error of the logarithm of recorded exposures, which are rounded to a third of a stop.
constexpr double roundingOfExposures = 0.0045;

// Estimates for each group which part of a rise is light. `points` hold the sum of all bands, because separate
// estimates would cause a colour cast. Photos of a flight are assumed to have the sun on one side, which is rare for
// tiles and scans. Exposures that hardly affect brightness are ignored.
SideLight findLight(const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed, SideLight light,
                    bool isFlight, const std::function<void()>& ask);

}  // namespace vexa
