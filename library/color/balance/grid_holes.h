// Fills the empty cells of coarse brightness grids, which lie outside of an image or where it has no valid pixels, from
// the cells around them. Interpolation between cells then never meets an empty one.
#pragma once

#include "color/local_surface.h"

namespace vexa {

// `isKnown` has a flag for each cell. If no cell is known, all get `defaultMean` as mean and a third of it as deviation.
void fillHoles(LocalSurface& surface, int32_t band, std::vector<bool> isKnown, double defaultMean);

}  // namespace vexa
