// Places where one image alone shows a cloud, a car or a wave: corrected images lie far apart there, and meet everywhere else.
#pragma once

#include "color/points/point_adjustment.h"

namespace vexa {

void addOddPlaces(const std::vector<SharedPlace>& points, const std::vector<PointColors>& colors,
                  std::vector<bool>& isOdd);

}  // namespace vexa
