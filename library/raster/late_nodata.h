// Hosts may set a band's value for no data after they have written its pixels. The mask of a file counts before that value,
// and new rasters have a mask from the start, in which each written pixel is valid.
#pragma once

#include "platform/raster_store/raster_source.h"

namespace vexa {

// Takes the pixels out of the file's mask that have the band's value for no data. Bands that share a mask lose a pixel
// where all of them have the value, once it is set for all. Pixels that were invalid before stay so.
void maskWrittenNoData(RasterSource& file, int32_t band);

}  // namespace vexa
