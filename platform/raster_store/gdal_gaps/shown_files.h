// Rasters that only show other files, such as virtual rasters, and scenes with a file for each band. GDAL tells blocks of
// 128 x 128 pixels for them. If the files are compressed, what counts for speed is the size of their own blocks.
#pragma once

#include "platform/raster_store/gdal.h"

namespace vexa {

// True for virtual rasters, and for all formats that GDAL can't write.
bool mayShowFiles(GDALDataset& dataset);

struct StoredBlocks {
    int32_t width = 0, height = 0;
    bool arePacked = false;
};
// The blocks that must be read whole: those of the raster, or of the last file that it shows.
StoredBlocks storedBlocks(GDALDataset& dataset);

}  // namespace vexa
