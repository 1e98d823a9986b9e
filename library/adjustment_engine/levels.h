// Images are shown on level ground, each at a height of its own, unless somebody knows the surface. These heights are chosen so that
// what several of them show lies in one place, as far as it can: cliffs and trees can't.
#pragma once

#include "adjustment_engine/block.h"

namespace vexa {

// One for each image; not-a-number for those without a sight in use.
std::vector<double> levelsOf(const Block& block);

}  // namespace vexa
