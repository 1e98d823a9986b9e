// Finds the level map that makes an image look like its neighbours, from the pixels that both show.
#pragma once

#include "color/color_settings.h"
#include "color/level_map.h"

#include <span>
#include <vector>

namespace vexa {

// The overlap in one band: for each pixel the level map's entry in the image, and the one at the same place in its
// neighbour.
struct SharedPixels {
    std::vector<uint16_t> ownLevels, otherLevels;
};

// Fits the band's levels to those of the neighbour (`otherLevels`), which are corrected already. Without shared pixels the
// band stays unchanged.
void matchLevels(LevelMap& map, int32_t band, const SharedPixels& pixels, int32_t method);

}  // namespace vexa
