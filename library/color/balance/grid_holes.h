// Coarse grids of brightness have cells that nothing is known of: outside of an image, or where it has no pixels. They are
// filled from their surroundings, ring after ring, so that whoever reads between cells never meets an empty one.
#pragma once

#include "color/local_surface.h"

namespace vexa {

// `known` has a mark for each cell. Where nothing is known the band gets `otherwise`, and a third of that as deviation.
void fillHoles(LocalSurface& surface, int32_t band, std::vector<bool> known, double otherwise);

}  // namespace vexa
