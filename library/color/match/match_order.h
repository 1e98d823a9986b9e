// In which order images take on each other's colours: from one image outwards, so that none is farther from it than it has
// to be, as each step adds a little error.
#pragma once

#include "color/image_colors.h"

#include <span>

namespace vexa {

struct Neighbours {
    std::vector<std::vector<int32_t>> of;  // each image's, in rising order: more than a cell wide and high in common
    std::vector<double> common;            // the area of all these
};
Neighbours neighboursOf(std::span<const ImageColors> images, double cellSize);

// Without any to begin with it is the image with the most neighbours, and of several the one with more in common with them.
// Those that nothing connects with these are left out.
std::vector<int32_t> matchOrder(const Neighbours& neighbours, std::vector<int32_t> first);

}  // namespace vexa
