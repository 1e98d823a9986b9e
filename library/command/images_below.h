// Finds the stored images from which a function raster is computed, for commands that hand them to external tools.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/ref.h>

#include <vector>

namespace vexa {

// All images without duplicates, in the order in which the chain of functions is walked.
std::vector<Ref<IRasterDataset>> imagesBelow(IUnknown* dataset);
// The one image that supplies the pixels: not the DEM of an orthorectified image, and the panchromatic band of a
// pansharpened one. Null when all pixels are computed.
Ref<IRasterDataset> imageBelow(IUnknown* dataset);

}  // namespace vexa
