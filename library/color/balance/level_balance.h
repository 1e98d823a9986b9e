// Balances images by their grey levels alone, wherever a pixel lies: by stretching all images to the same range, or by
// histogram matching.
#pragma once

#include "color/image_colors.h"
#include "color/level_counts.h"
#include "color/level_map.h"

#include <optional>
#include <span>

namespace vexa {

// Histogram matching: each level becomes the first one at which the target's cumulative share of pixels is as large.
void matchCounts(LevelMap& map, int32_t band, const LevelCounts& imageCounts, const LevelCounts& targetCounts);

// Stretches the image so that two standard deviations on each side of its mean fill the whole range.
LevelMap balancedByDeviation(const ImageColors& image, const MosaicColors& mosaic,
                             const std::optional<LevelMap>& preStretch);
// `ownStatistics` has the histograms of the image's bands; a band with an empty histogram stays unchanged.
LevelMap balancedByHistogram(std::span<const BandStatistics> ownStatistics, const MosaicColors& mosaic,
                             const std::optional<LevelMap>& preStretch);

}  // namespace vexa
