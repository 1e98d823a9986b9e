// What the levels of an image have to become for it to look like its neighbours, by pixels that both see.
#pragma once

#include "color/color_settings.h"
#include "color/level_map.h"

#include <span>
#include <vector>

namespace vexa {

// Of one band: an entry of a map of levels for each pixel, in the image and at the same place in its neighbour.
struct SharedPixels {
    std::vector<uint16_t> own, other;
};

// `other` are levels as the neighbour shows them. Nothing shared: the band stays.
void matchLevels(LevelMap& map, int32_t band, const SharedPixels& pixels, int32_t method);

}  // namespace vexa
