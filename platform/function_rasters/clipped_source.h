// A source clipped to an area: only the pixels inside of it are valid, or only those outside.
#pragma once

#include "platform/function_rasters/derived_source.h"
#include "platform/geometry/shape.h"

namespace vexa {

// `grid` is a part of the source's grid; the area is in its coordinates.
Pixels clippedSource(const Pixels& source, const GridGeometry& grid, Shape area, bool keepsInside = true);

// Marks the cells whose centres lie in the area. The mask has `columns` x `rows` cells, which show `part` of the
// raster.
void fillInside(const BitMask& cells, const GridGeometry& raster, const CellArea& part, int32_t columns, int32_t rows,
                const Shape& area, bool valid);

}  // namespace vexa
