// Finds the heights of the level planes on which images are shown while no elevation model is known, one for each
// image. They are chosen so that several images show a point in one place, as far as that is possible: for cliffs and
// trees it isn't.
#pragma once

#include "adjustment_engine/block.h"

namespace vexa {

// Returns a height for each image; NaN for those without a sight in use.
std::vector<double> levelsOf(const Block& block);

}  // namespace vexa
