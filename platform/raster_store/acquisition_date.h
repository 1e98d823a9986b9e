// When an image was taken, as whoever delivered it tells.
#pragma once

#include "platform/raster_store/raster_source.h"

namespace vexa {

std::optional<double> acquisitionDate(const RasterSource& image);  // days since 1899-12-30

}  // namespace vexa
