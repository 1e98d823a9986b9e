// Which stored images a dataset is made of that is computed from others: for commands that hand them to outside tools.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/ref.h>

#include <vector>

namespace vexa {

// All of them, each once, in the order of the walk over the chain.
std::vector<Ref<IRasterDataset>> imagesBelow(IUnknown* dataset);
// The one that holds the pixels: of an image in another place not its heights, of a sharpened one the fine grey values.
// Null when everything is computed.
Ref<IRasterDataset> imageBelow(IUnknown* dataset);

}  // namespace vexa
