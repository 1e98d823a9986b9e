// A ground that was flown on two days. Light bends softly over a map, and other exposures are a step in it.
#pragma once

#include "color/points/point_adjustment.h"

namespace vexa {

// The days that explain the levels of images, as SideLight has them; empty if one day does as well, or other ones.
std::vector<double> findDays(const std::vector<PointColors>& colors, const SideLight& light);

// Do those of `light` explain these levels, too?
bool areDays(const std::vector<PointColors>& colors, const SideLight& light);

// By how much images are brighter because of their day.
std::vector<double> stepsOfDays(const std::vector<PointColors>& colors, const SideLight& light);

// What images would show if all had been taken on one.
std::vector<SharedPlace> withoutSteps(std::vector<SharedPlace> points, const std::vector<double>& steps);

}  // namespace vexa
