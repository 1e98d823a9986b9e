// A source of which only the pixels inside of an area count, or only those outside.
#pragma once

#include "platform/function_rasters/derived_source.h"
#include "platform/geometry/shape.h"

namespace vexa {

// `grid`: a part of the source's own; the area is in its coordinates.
Pixels clippedSource(const Pixels& source, const GridGeometry& grid, Shape area, bool keepsInside = true);

}  // namespace vexa
