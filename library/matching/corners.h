// Corners: places that look different from everything beside them in all directions, so that they can be found again exactly.
#pragma once

#include "matching/gray_image.h"

#include <vector>

namespace vexa {

struct CornerOptions {
    double sigma = 1;  // how far around a place counts, in pixels; 0: itself alone
    double k = 0.04;
};
// How much of a corner each pixel is; a hole where holes or the image's edge are too near to say.
GrayImage cornerResponse(const GrayImage& image, const CornerOptions& options = {});

struct Corner {
    int32_t column = 0, row = 0;
    double response = 0;
};
// Pixels above all of their neighbours and not below the threshold, the strongest first.
std::vector<Corner> findCorners(const GrayImage& response, double threshold);

}  // namespace vexa
