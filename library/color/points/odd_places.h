// Finds places where a single image shows a cloud, a car or a wave. Corrected images differ a lot there, and agree
// everywhere else.
#pragma once

#include "color/points/point_adjustment.h"

namespace vexa {

void addOddPlaces(const std::vector<SharedPlace>& points, const std::vector<PointColors>& colors,
                  std::vector<bool>& isOdd);

}  // namespace vexa
