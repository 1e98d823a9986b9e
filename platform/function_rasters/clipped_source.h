// A source of which only the pixels inside of an area count, or only those outside.
#pragma once

#include "platform/function_rasters/derived_source.h"
#include "platform/geometry/shape.h"

namespace vexa {

// `grid`: a part of the source's own; the area is in its coordinates.
Pixels clippedSource(const Pixels& source, const GridGeometry& grid, Shape area, bool keepsInside = true);

// Of so many cells that show a part of a raster, marks those whose centres lie in the area.
void fillInside(const BitMask& cells, const GridGeometry& raster, const CellArea& part, int32_t columns, int32_t rows,
                const Shape& area, bool valid);

}  // namespace vexa
