// How every raster is opened: what counts as one, which of GDAL's switches it needs, and what a file of strangers may name.
#pragma once

#include "platform/raster_store/gdal.h"

#include <string>

namespace vexa {

enum class FileUse {
    read,      // blocks are kept for the next time
    readOnce,  // each block is read once: none is kept, and GDAL's threads unpack them
    change
};
// Opens what counts as a raster here; raises the reason when it doesn't.
DatasetHandle openRasterFile(const std::string& path, FileUse use = FileUse::read);

}  // namespace vexa
