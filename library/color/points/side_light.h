// Finds light from one side, as from a low sun, which makes every image brighter on that side. Overlaps alone can't tell
// it from exposures that rise from image to image: both make the images' levels rise evenly. So this compares how well
// light, steps between two parts of a flight and exposures by chance explain the levels, and weighs the explanations by
// their probability. Light is the same in all images of a flight, but may differ between morning and afternoon.
#pragma once

#include "color/points/point_adjustment.h"

#include <cmath>

namespace vexa {

struct ImagePosition {
    Eigen::Vector2d middle;  // in units of half a side, to the right and down
    double exposure = 0;     // logarithm of the recorded exposure, relative to the other images; 0: unknown
    double timeOfDay = NAN;  // as a fraction of a day; not-a-number if unknown
};

// By image: how much brighter it is half a side to the right of its centre, and below it, as a fraction of the
// brightness at the centre. `points` hold the sum of all bands, because separate estimates would cause a colour cast.
// Images in `isFixed` are corrected already, and have no such light.
std::vector<Eigen::Vector2d> findLight(std::vector<SharedPlace> points, const std::vector<bool>& isFixed,
                                       const std::vector<ImagePosition>& images, const std::function<void()>& ask);

// Divides the values by the light at their place: it brightens land by more than the dark water beside it.
void removeLight(std::vector<SharedPlace>& points, const std::vector<Eigen::Vector2d>& light);

}  // namespace vexa
