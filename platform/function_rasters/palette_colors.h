// Rasters with a palette hold codes of colours, not brightness. Code that looks at pictures, or writes them to formats
// without palettes, gets their colours here.
#pragma once

#include <vexa/raster.h>

#include "platform/function_rasters/derived_source.h"

namespace vexa {

// Empty if values are no codes, or the raster has several bands.
Colors colorsOf(const Ref<IRaster>& raster);
Pixels inColors(const Pixels& codes, Colors colors);  // red, green and blue
Ref<IRaster> inColors(const Ref<IRaster>& raster);    // the same cells; rasters without a palette stay as they are

}  // namespace vexa
