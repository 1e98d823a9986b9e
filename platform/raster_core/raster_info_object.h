// Converts between the object that describes a raster to hosts (IRasterInfo) and the SourceShape of sources.
#pragma once

#include <vexa/function_raster.h>
#include <vexa/multidimensional.h>
#include <vexa/ref.h>

#include "platform/raster_core/pixel_source.h"

namespace vexa {

Ref<IRasterInfo> newRasterInfo(const SourceShape& shape, IGeodataXform* xform = nullptr,
                               IMultidimensionalInfo* slices = nullptr);
SourceShape shapeOf(IRasterInfo* info);  // raises E_INVALIDARG when `info` has no valid grid

}  // namespace vexa
