// Turns pixels with certain values into NoData, for every later read of the raster.
#pragma once

#include <vexa/pixel_filter.h>
#include <vexa/pixel_filters.h>
#include <vexa/raster.h>

#include "platform/com/activation.h"

#include <vector>

namespace vexa {

inline void leaveOut(IRaster* raster, const std::vector<double>& values) {
    if (values.empty()) return;
    const auto holes = create<IRemapFilter>(classes::RemapFilter);
    check(holes->put_KeepUnmatched(VARIANT_TRUE));
    for (const double value : values) check(holes->AddNoDataClass(value, value));
    check(queryAs<IPixelOperation>(raster)->putref_PixelFilter(holes.query<IPixelFilter>().get()));
}

}  // namespace vexa
