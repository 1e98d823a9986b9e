// What somebody wrote into a raster about it and its bands: properties, names and units. It stays true when the pixels
// change, so it goes along when a raster is made anew.
#pragma once

#include "platform/raster_store/raster_source.h"

namespace vexa {

void copyDescriptions(const RasterSource& from,
                      const std::string& to);  // of as many bands; as far as its format can keep it

}  // namespace vexa
