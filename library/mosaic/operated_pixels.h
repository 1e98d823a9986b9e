// Merges pixels that overlap by an operator of the host.
#pragma once

#include <vexa/mosaic_raster.h>

#include "platform/raster_core/plane_view.h"

namespace vexa {

// Merges a block into another from (x, y) on, plane by plane. Raises E_NOTIMPL for pixel types that don't fit into 32
// signed bits, unless the operator has IMosaicOperator2.
void mergeByOperator(IMosaicOperator& mosaicOperator, IPixelBlock* source, IPixelBlock* destination, int32_t x,
                     int32_t y);

}  // namespace vexa
