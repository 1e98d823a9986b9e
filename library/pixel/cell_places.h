// Computes where the pixels of a map grid lie in a source. The transform is mostly smooth, so exact places are computed
// for some pixels only, and those between are interpolated after a test against further exact places. A pixel gets the
// same place whatever block it is asked for with.
#pragma once

#include "pixel/map_way.h"

#include <vector>

namespace vexa {

// The places of the pixels of `window`, row by row, in columns and rows of the source (see MapWay::toCells).
std::vector<Coord> cellPlaces(const MapWay& way, const GridGeometry& grid, const CellWindow& window);

// How many cells of the source a pixel of the grid covers along each side of the source (the median over the grid); 1,
// 1 when nothing of the source is seen.
Coord cellsAPixel(const MapWay& way, const GridGeometry& grid);

}  // namespace vexa
