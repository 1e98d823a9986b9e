// A copy of a raster with additional pixel filters. The raster and its own filter, which the copy shares, stay as they
// are.
#pragma once

#include <vexa/pixel_filter.h>
#include <vexa/ref.h>

#include <span>

namespace vexa {

// The filters act in this order; null stands for the raster's own filter.
Ref<IRaster> filteredCopy(IRaster* raster, std::span<const Ref<IPixelFilter>> filters);

}  // namespace vexa
