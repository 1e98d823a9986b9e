// Histograms with one bin for each grey level. Images may have histograms with different bins, which can only be
// compared or added in a common form.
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

// An empty histogram with a bin for each value of the pixel type.
BandStatistics levelsOf(rstPixelType pixels);
// Adds a histogram to `levels`. The count of a bin wider than one level is spread evenly over its levels, within the
// image's range `reach`.
void addLevels(BandStatistics& levels, const BandHistogram& histogram, const ValueRange& reach);
// Counts the levels of the pixels, band by band. Large images are sampled. `goesOn` is called regularly, and may throw
// to cancel.
void countLevels(std::span<BandStatistics> levels, const SourceBands& pixels, const std::function<void()>& goesOn);

}  // namespace vexa
