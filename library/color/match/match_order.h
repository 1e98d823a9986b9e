// The order in which images are matched: shortest paths from the first image (Dijkstra 1959). Each match adds a small
// error, which is larger for small overlaps.
#pragma once

#include "color/image_colors.h"
#include "platform/geometry/shape.h"

#include <span>

namespace vexa {

struct Neighbours {
    // By image: its neighbours in ascending order; an overlap must be more than a cell wide and high.
    std::vector<std::vector<size_t>> of;
    // Length of the step to each neighbour: 1 if one image contains the other, 10 for an overlap of a tenth.
    std::vector<std::vector<double>> steps;
    std::vector<double> commonArea;  // by image: the summed area of its overlaps
};
// Overlaps are computed from the footprints, as the extents of rotated images overlap where the images themselves
// don't.
Neighbours neighboursOf(std::span<const ImageColors> images, std::span<const Shape> footprints, double cellSize);

// Starts from the images in `firstImages`. If it is empty, from the image with the most neighbours; ties go to the larger
// common area. Images that aren't connected to these are left out.
std::vector<size_t> matchOrder(const Neighbours& neighbours, std::vector<size_t> firstImages);

}  // namespace vexa
