// Mean and covariance of a raster's bands, read block by block.
#pragma once

#include <vexa/unknown.h>

#include "spectral/band_moments.h"

namespace vexa {

struct ITrackCancel;

// Accepts a raster, or a dataset with all of its bands. `cancel` may be null, and is checked once per block; cancelling
// raises E_ABORT. Signed and floating-point rasters without a NoData value are assumed to use -9999; the raster itself
// isn't changed.
BandMoments momentsOf(IUnknown* rasterOrDataset, ITrackCancel* cancel);

}  // namespace vexa
