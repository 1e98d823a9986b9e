// Writes the blocks that a part covers straight to the file. GDAL would put them into its cache, which all threads share.
// While that is full, it looks for the place of each new block among the changed blocks of all other files, and no other
// thread can use the cache meanwhile.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_store/gdal.h"

namespace vexa {

// Writes the cells of a part, whose blocks hold no other bands. Call it while a HeldBlocks of the part lives, or a thread
// could still write older cells over these.
bool writeWholeBlocks(GDALRasterBand& band, const CellWindow& part, void* cells, GDALDataType type);

}  // namespace vexa
