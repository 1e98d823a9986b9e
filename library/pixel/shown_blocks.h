// Finds the blocks of a map grid that show certain areas of a source. They are found as pixels are read, from the map
// back to the source: extents projected into the map would miss what it shows a second time, or beyond the area for
// which a projection is made.
#pragma once

#include "pixel/map_way.h"

#include <vector>

namespace vexa {

// `areas` are in columns and rows of the source. The blocks hold all pixels that lie there, and others close to them.
std::vector<CellWindow> blocksShowing(const MapWay& way, const GridGeometry& grid, const std::vector<Box2>& areas);

}  // namespace vexa
