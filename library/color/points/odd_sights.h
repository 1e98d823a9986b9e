// Finds images that show a cloud, a car or a tree's crown where others show the ground. Corrected images differ a lot there,
// and agree everywhere else.
#pragma once

#include "color/points/point_adjustment.h"

namespace vexa {

// `isOdd` has an entry for each sight, place by place. Where only two images see a place, both are odd if they differ.
void addOddSights(const std::vector<SharedPlace>& points, const std::vector<PointColors>& colors,
                  std::vector<bool>& isOdd);

}  // namespace vexa
