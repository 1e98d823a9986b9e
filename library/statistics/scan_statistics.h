// The statistics of whatever gives pixels, by one look at each of them:
//
//     const std::vector<BandStatistics> found = scanStatistics(pixelsOf(raster), {.ignored = {0, 255}});
//
// They are finished, and have a histogram wherever the values lie. A band without a valid pixel isn't valid. Hosts see
// how far it is and may stop it, which raises E_CANCELLED.
#pragma once

#include "platform/raster_core/pixel_source_object.h"
#include "statistics/band_statistics.h"

namespace vexa {

struct ScanOptions {
    int32_t stepX = 1, stepY = 1;  // one of so many columns and rows is enough
    std::vector<double> ignored;   // values that count as if there were no data
    std::optional<CellArea> area;  // in cells of the source; the whole of it otherwise
    bool covariances = false;      // of all pairs of the bands
};
std::vector<BandStatistics> scanStatistics(const SourceBands& bands, const ScanOptions& options = {});

}  // namespace vexa
