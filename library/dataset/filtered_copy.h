// A copy of a raster with further filters on the way to its pixels. The raster itself, and its own filter, which a copy
// shares with it, stay as they are.
#pragma once

#include <vexa/pixel_filter.h>
#include <vexa/ref.h>

#include <span>

namespace vexa {

// Filters in the order in which they act; null stands for the raster's own.
Ref<IRaster> filteredCopy(IRaster* raster, std::span<const Ref<IPixelFilter>> filters);

}  // namespace vexa
