// Rasters whose pixels can't be changed in their file. They have to be written as a whole.
#pragma once

#include "platform/raster_store/raster_info.h"

#include <string>

class GDALDataset;

namespace vexa {

// The reason in words; empty if pixels can be changed. `dataset` is the open raster.
std::string whyFixed(const RasterInfo& info, GDALDataset& dataset);

}  // namespace vexa
