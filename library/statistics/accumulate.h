// Adds blocks of pixels to the statistics of their bands. Planes have one real number for each pixel (real_planes.h).
// Invalid pixels, infinite values and not-a-number are ignored.
//
// Sums are made over runs of a fixed number of pixels, as differences from one of them. So values with a large mean
// keep their digits, and the results are the same on every machine.
#pragma once

#include "platform/raster_core/plane_view.h"
#include "statistics/band_statistics.h"

#include <span>

namespace vexa {

// Has the same effect as BandStatistics::add for every pixel.
void accumulate(const Plane& plane, BandStatistics& band);

// The same, but the histogram is widened to the range of the values.
void accumulateWidening(const Plane& plane, BandStatistics& band);

// Adds the pixels that are valid in two planes to the covariances of all pairs of bands. To be called after
// `accumulate`, which computes each band's own variance.
void accumulatePairs(std::span<const Plane> planes, std::span<BandStatistics* const> bands);

}  // namespace vexa
