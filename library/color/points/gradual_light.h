// Tells light from trees and houses in what still differs between an image and the others after their adjustment. Light
// changes gradually over an image. But trees and houses lean outwards in a photo: where it shows a crown or a roof, others show
// the road behind it, and the next place may be the other way round. Crowns turn white if this is corrected as light, and
// streets take the colours of roofs.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace vexa {

// `differences` are those at the nodes of a grid, row by row; not-a-number where nothing is known, for which the result is 0.
std::vector<double> gradualLight(std::span<const double> differences, int32_t columns);

struct ImageDifferences {
    int32_t columns = 0;
    std::span<double> nodes;      // as above
    std::vector<double> spreads;  // how far all images are apart around each node: mean squares, changed by `keepLight`
};

// Leaves only light in the nodes of all images of a mosaic. In one place, a roof may look like a gradual change of light. All
// places together tell how much of the differences is light.
void keepLight(std::span<ImageDifferences> images);

}  // namespace vexa
