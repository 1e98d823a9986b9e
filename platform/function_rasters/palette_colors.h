// What people see of a raster whose values are the codes of colours. Codes aren't brightness: whoever looks at pictures, or
// writes them where there is no place for a palette, asks here.
#pragma once

#include <vexa/raster.h>

#include "platform/function_rasters/derived_source.h"

namespace vexa {

Colors colorsOf(const Ref<IRaster>& raster);          // none: its values are no codes, or it has several bands
Pixels inColors(const Pixels& codes, Colors colors);  // red, green and blue
Ref<IRaster> inColors(const Ref<IRaster>& raster);    // the same in its cells; others stay as they are

}  // namespace vexa
