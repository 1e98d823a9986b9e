// Does the sun explain that images climb in brightness? Light that comes from one side makes each image brighter there, and where
// images overlap nothing tells it from exposures that climb from each to the next.
#pragma once

#include "color/points/point_adjustment.h"

namespace vexa {

// How strongly a slope that all images have is held, beside even levels, but never more than by `most`.
Eigen::Matrix2d holdOfLight(const std::vector<Eigen::Vector2d>& middles, double share, double most);

// Cameras tell exposures by thirds of a stop: the square by which their logarithm is off, on average.
constexpr double roundingOfExposures = 0.0045;

// How much of a climb is light in each group, for all colours alike: `points` show their sum. Each for itself would leave a cast.
// Photos of a flight have the sun on one side, which tiles and scans rarely have. Exposures that hardly show are forgotten.
SideLight findLight(const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed, SideLight light,
                    bool isFlight, const std::function<void()>& ask);

}  // namespace vexa
