// How blocks of pixels enter the statistics of their bands. Planes have one real number a pixel (real_planes.h); what
// is invalid or no finite number counts for nothing.
//
// Sums run over a fixed number of neighbouring pixels, as differences from one of them: so large means keep their
// digits, and every machine finds the same.
#pragma once

#include "platform/raster_core/plane_view.h"
#include "statistics/band_statistics.h"

#include <span>

namespace vexa {

// As if every pixel were given to BandStatistics::add.
void accumulate(const Plane& plane, BandStatistics& band);

// The same, with a histogram that grows with the values.
void accumulateWidening(const Plane& plane, BandStatistics& band);

// The pixels that are valid in two planes, for all pairs of bands; after `accumulate`, which knows each band's own.
void accumulatePairs(std::span<const Plane> planes, std::span<BandStatistics* const> bands);

}  // namespace vexa
