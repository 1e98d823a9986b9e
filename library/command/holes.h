// Turns pixels with certain values into NoData, for every later read of the raster. Values of floats are compared like
// NoData values: many have no exact decimal form, such as the lowest 32-bit float.
#pragma once

#include <vexa/pixel_filter.h>
#include <vexa/pixel_filters.h>
#include <vexa/raster.h>

#include "platform/com/activation.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/pixel_type.h"

#include <vector>

namespace vexa {

inline void leaveOut(IRaster* raster, const std::vector<double>& values) {
    if (values.empty()) return;
    rstPixelType type{};
    check(queryAs<IRasterProps>(raster)->get_PixelType(&type));
    const auto holes = create<IRemapFilter>(classes::RemapFilter);
    check(holes->put_KeepUnmatched(VARIANT_TRUE));
    for (const double value : values) {
        check(holes->AddNoDataClass(value, value));
        if (const double rounded = roundedTo32Bits(value); !isInteger(type) && rounded != value)
            check(holes->AddNoDataClass(rounded, rounded));
    }
    check(queryAs<IPixelOperation>(raster)->putref_PixelFilter(holes.query<IPixelFilter>().get()));
}

}  // namespace vexa
