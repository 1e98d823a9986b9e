// The grid of a raster or band object, in the object's own reference.
#pragma once

#include <vexa/ref.h>

#include "platform/raster_core/grid_geometry.h"

namespace vexa {

GridGeometry gridOf(IUnknown* raster);
void setGrid(IUnknown* raster, const GridGeometry& grid);

}  // namespace vexa
