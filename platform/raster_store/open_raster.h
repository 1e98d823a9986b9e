// Opens raster files: decides what counts as a raster, sets GDAL's options for it, and limits which other files it may
// name.
#pragma once

#include "platform/raster_store/gdal.h"

#include <string>

namespace vexa {

enum class FileUse {
    read,      // blocks stay in GDAL's cache
    readOnce,  // each block is read once, without the cache, and decompressed by GDAL's threads
    change
};
// Raises the reason when the file isn't a raster.
DatasetHandle openRasterFile(const std::string& path, FileUse use = FileUse::read);

}  // namespace vexa
