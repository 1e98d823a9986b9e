// Images made alike by their levels alone, wherever a pixel lies: all reach as far as each other, or have each level as
// often.
#pragma once

#include "color/image_colors.h"
#include "color/level_map.h"

#include <optional>

namespace vexa {

struct BandHistogram;

// Two deviations on each side of the mean fill the whole range.
LevelMap balancedByDeviation(const ImageColors& image, const MosaicColors& mosaic,
                             const std::optional<LevelMap>& preStretch);
// `histograms` are those of the image's bands; one that is missing leaves its band as it is.
LevelMap balancedByHistogram(std::span<const std::optional<BandHistogram>> histograms, const MosaicColors& mosaic,
                             const std::optional<LevelMap>& preStretch);

}  // namespace vexa
