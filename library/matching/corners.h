// Harris corners (Harris and Stephens 1988): places that differ from their surroundings in all directions, so that
// other images show them at exactly the same spot.
#pragma once

#include "matching/gray_image.h"

#include <vector>

namespace vexa {

struct CornerOptions {
    double sigma = 1;  // standard deviation of the Gaussian window, in pixels; 0: the pixel alone
    double k = 0.04;
};
// The corner response of each pixel; NaN where a hole or the edge of the image is too near.
GrayImage cornerResponse(const GrayImage& image, const CornerOptions& options = {});

struct Corner {
    int32_t column = 0, row = 0;
    double response = 0;
};
// Finds the local maxima that reach the threshold, the strongest first.
std::vector<Corner> findCorners(const GrayImage& response, double threshold);

}  // namespace vexa
