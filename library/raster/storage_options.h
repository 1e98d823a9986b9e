// How a raster is to be stored, in the words of its format.
#pragma once

#include <vexa/raster_dataset.h>

#include <string>
#include <vector>

namespace vexa {

struct RasterFormat;

// What the format can't follow is left out; no definition asks for nothing.
std::vector<std::string> optionsOf(IRasterStorageDef* storage, const RasterFormat& format);

}  // namespace vexa
