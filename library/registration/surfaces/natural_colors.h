// Finds the bands of an image that show it in natural colours.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/ref.h>

#include <array>

namespace vexa {

// Returns the bands for red, green and blue, counted from 0: by their wavelengths, else by their names, else by the
// colours that the file gives them. When none of these tells all three, returns the first three bands.
std::array<int32_t, 3> naturalColors(const Ref<IRasterDataset>& image);

}  // namespace vexa
