// Rasters that were made and have no pixel yet. A mask tells that, as nobody knows which value their pixels won't have; but their
// author may, and says so before he writes. Then that value tells of holes, as it does to all who read the file.
#pragma once

#include "platform/raster_store/raster_info.h"

namespace vexa {

// Puts the bands' values in place of the mask, where all of them have one by now and no pixel is valid. False where nothing has
// to change. For whoever keeps others from the file meanwhile (RasterSource::whileAtRest).
bool tellHolesByValues(const RasterInfo& info);

}  // namespace vexa
