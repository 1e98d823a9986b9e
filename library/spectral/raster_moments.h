// The mean and covariance of a raster's bands, read block by block.
#pragma once

#include <vexa/unknown.h>

#include "spectral/band_moments.h"

namespace vexa {

struct ITrackCancel;

// Of a raster, or of a dataset with all its bands. `cancel` may be null, and is asked once a block: E_ABORT.
// Signed and floating-point rasters that name no NoData value are taken to have -9999; the raster itself stays as it is.
BandMoments momentsOf(IUnknown* rasterOrDataset, ITrackCancel* cancel);

}  // namespace vexa
