// Images made alike by their levels alone, wherever a pixel lies: all reach as far as each other, or have each level as
// often.
#pragma once

#include "color/image_colors.h"
#include "color/level_counts.h"
#include "color/level_map.h"

#include <optional>
#include <span>

namespace vexa {

// Each level becomes the first one that as large a part of the wished pixels doesn't lie above.
void matchCounts(LevelMap& map, int32_t band, const LevelCounts& given, const LevelCounts& wished);

// Two deviations on each side of the mean fill the whole range.
LevelMap balancedByDeviation(const ImageColors& image, const MosaicColors& mosaic,
                             const std::optional<LevelMap>& preStretch);
// `own` are the levels of the image's bands; one that has none stays as it is.
LevelMap balancedByHistogram(std::span<const BandStatistics> own, const MosaicColors& mosaic,
                             const std::optional<LevelMap>& preStretch);

}  // namespace vexa
