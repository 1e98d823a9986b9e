// The bands of a raster or dataset object, in their order.
#pragma once

#include <vexa/raster.h>
#include <vexa/ref.h>

#include "platform/com/error.h"

#include <vector>

namespace vexa {

// Empty for an object without bands, or for null.
inline std::vector<Ref<IRasterBand>> bandsIn(IUnknown* rasterOrDataset) {
    const auto all = queryAs<IRasterBandCollection>(rasterOrDataset);
    int32_t count = 0;
    if (all) check(all->get_Count(&count));
    std::vector<Ref<IRasterBand>> bands(static_cast<size_t>(count));
    for (int32_t i = 0; i < count; ++i) check(all->Item(i, bands[static_cast<size_t>(i)].out()));
    return bands;
}

}  // namespace vexa
