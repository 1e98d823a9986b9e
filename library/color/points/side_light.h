// Finds light from one side, as from a low sun, which makes every image brighter on that side. Where two images overlap,
// the bright side of one meets the dark side of the next. So each image seems to be darker than the one before it, exactly
// as if exposures fell from image to image, and overlaps alone can't tell which it is.
//
// The map as a whole can. Where light is taken for exposures, these seem to fall from one end of the map to the other,
// while the ground seems to become brighter by as much; where exposures are taken for light, it is the other way round.
// Real exposures and real ground don't vary like this. So this looks for the light with which both vary in a likely way
// (likely_causes.h). Where nothing tells light from exposures it stays near 0.
#pragma once

#include "color/points/point_adjustment.h"

#include <cmath>

namespace vexa {

// Where, how and when an image was taken.
struct ImageCapture {
    Eigen::Vector2d middle;  // in units of half a side, to the right and down
    double exposure = 0;     // logarithm of the recorded exposure, relative to the other images; 0: unknown
    double time = NAN;       // of its acquisition, in days; not-a-number if unknown
};

// By image: how much brighter it is half a side to the right of its centre, and below it, as a fraction of the
// brightness at the centre. `points` hold the sum of all bands, because separate estimates would cause a colour cast.
// Images in `isFixed` are corrected already, and have no such light.
std::vector<Eigen::Vector2d> findLight(std::vector<SharedPlace> points, const std::vector<bool>& isFixed,
                                       const std::vector<ImageCapture>& images, const std::function<void()>& ask);

// Divides the values by the light at their place, since light brightens land by more than the dark water beside it.
void removeLight(std::vector<SharedPlace>& points, const std::vector<Eigen::Vector2d>& light);

}  // namespace vexa
