// Between the object that describes a raster to hosts and the shape that sources have.
#pragma once

#include <vexa/function_raster.h>
#include <vexa/multidimensional.h>
#include <vexa/ref.h>

#include "platform/raster_core/pixel_source.h"

namespace vexa {

Ref<IRasterInfo> newRasterInfo(const SourceShape& shape, IGeodataXform* xform = nullptr,
                               IMultidimensionalInfo* slices = nullptr);
SourceShape shapeOf(IRasterInfo* info);  // raises E_INVALIDARG when it describes no grid

}  // namespace vexa
