// Places where one image alone shows a cloud, a car or a wave. Images lie far apart there when they meet everywhere else.
#pragma once

#include "color/points/point_adjustment.h"

namespace vexa {

// Before anything is known of the images: two of them differ otherwise than they usually do.
void addUnusual(const std::vector<SharedPlace>& points, std::vector<bool>& isOdd);
// When they are corrected: they are still apart.
void addApart(const std::vector<SharedPlace>& points, const std::vector<PointColors>& colors, std::vector<bool>& isOdd);

}  // namespace vexa
