// Pixels that lie over each other, made one by an operator of a host.
#pragma once

#include <vexa/mosaic_raster.h>

#include "platform/raster_core/plane_view.h"

namespace vexa {

// Merges a block into another from (x, y) on, plane by plane. Raises E_NOTIMPL for pixels that the operator can't take:
// those beyond 32 signed bits need IMosaicOperator2.
void mergeByOperator(IMosaicOperator& mosaicOperator, IPixelBlock* source, IPixelBlock* destination, int32_t x,
                     int32_t y);

}  // namespace vexa
