// In which order images take on each other's colours: from one image outwards, so that none is farther from it than it has
// to be. Each step adds a little error, and more of it the less two images have in common.
#pragma once

#include "color/image_colors.h"
#include "platform/geometry/shape.h"

#include <span>

namespace vexa {

struct Neighbours {
    std::vector<std::vector<int32_t>> of;    // each image's, in rising order: more than a cell wide and high in common
    std::vector<std::vector<double>> steps;  // to these: 1 where one image lies within the other, 10 for a tenth of it
    std::vector<double> common;              // the area of all these
};
// Extents of turned images have much in common that neither sees: `footprints` tell.
Neighbours neighboursOf(std::span<const ImageColors> images, std::span<const Shape> footprints, double cellSize);

// Without any to begin with it is the image with the most neighbours, and of several the one with more in common with them.
// Those that nothing connects with these are left out.
std::vector<int32_t> matchOrder(const Neighbours& neighbours, std::vector<int32_t> first);

}  // namespace vexa
