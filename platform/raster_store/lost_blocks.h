// Blocks of a TIFF file that reach beyond its end: it was cut, or its directory is damaged. GDAL would write there, and all
// that was lost in between would be valid zeros.
#pragma once

#include "platform/raster_store/gdal.h"

#include <string>

namespace vexa {

bool hasLostBlocks(GDALDataset& dataset);

// Strikes them out of the directory, before anybody writes to the file. They are then blocks that were never written: new ones
// go to the end of the file, and the others are holes. `dataset` is opened anew. Raises E_FAIL, and changes nothing, where the
// file can't tell holes. False when no block is lost.
bool makeHolesOfLostBlocks(DatasetHandle& dataset, const std::string& path);

}  // namespace vexa
