// Turns a storage definition into the creation options of a format.
#pragma once

#include <vexa/raster_dataset.h>

#include <string>
#include <vector>

namespace vexa {

struct RasterFormat;

// Settings that the format doesn't support are left out. Without a definition there are no options.
std::vector<std::string> optionsOf(IRasterStorageDef* storage, const RasterFormat& format);

}  // namespace vexa
