// Computes the statistics of any pixel source in one pass:
//
//     const std::vector<BandStatistics> found = scanStatistics(pixelsOf(raster), {.ignored = {0, 255}});
//
// The results are finished and always have a histogram. isValid() is false for a band without valid pixels. Hosts see
// the progress and may cancel, which raises E_CANCELLED.
#pragma once

#include "platform/raster_core/pixel_source_object.h"
#include "statistics/band_statistics.h"

#include <functional>

namespace vexa {

struct ScanOptions {
    int32_t stepX = 1, stepY = 1;       // skip factors: one of so many columns and rows is read
    std::vector<double> ignoredValues;  // values that are treated as NoData
    std::function<void(std::span<const Plane> planes)> alsoTake = {};  // gets each part, too
};
std::vector<BandStatistics> scanStatistics(const SourceBands& bands, const ScanOptions& options = {});

}  // namespace vexa
