// How many pixels have each level, whatever bins they were counted in: what is compared or summed of several images has to
// be counted alike.
#pragma once

#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/pixel_type.h"
#include "platform/raster_store/raster_info.h"
#include "statistics/band_statistics.h"

#include <functional>
#include <span>
#include <vector>

namespace vexa {

using LevelCounts = std::vector<double>;  // by the entries of a LevelMap for such pixels

// With a bin for each value that such pixels can have.
BandStatistics levelsOf(rstPixelType pixels);
// Bins that are wider than a level are spread evenly over theirs, as far as the image's values reach.
void addLevels(BandStatistics& levels, const BandHistogram& histogram, const ValueRange& reach);
// Of the pixels themselves, band by band; of large images some of them tell enough. `goesOn` is called every so often, and
// raises what shall end it.
void countLevels(std::span<BandStatistics> levels, const SourceBands& pixels, const std::function<void()>& goesOn);

}  // namespace vexa
