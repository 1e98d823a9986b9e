// Which of many bands show an image as eyes see it.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/ref.h>

#include <array>

namespace vexa {

// Red, green and blue, counted from 0: by the bands' wavelengths, else by their names, else by the colours that the file gives them.
// The first three when none of these tells all.
std::array<int32_t, 3> naturalColors(const Ref<IRasterDataset>& image);

}  // namespace vexa
