// Files whose bands are the slices of a variable, as those of netCDF variables are: where each band lies along time, depth
// and other dimensions.
#pragma once

#include "platform/raster_store/raster_source.h"
#include "platform/raster_store/slices/slices.h"

#include <optional>

namespace vexa {

std::optional<Slices> slicesOfBands(const RasterSource& file);  // a slice for each band; none: the bands are no slices

}  // namespace vexa
