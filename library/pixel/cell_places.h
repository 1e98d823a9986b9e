// Where the pixels of a grid in the map lie in a source. The way there is mostly smooth: then exact places at every eighth
// pixel serve those between them, wherever more of them prove it. The result for a pixel is the same whatever block it is
// asked for with.
#pragma once

#include "pixel/map_way.h"

#include <vector>

namespace vexa {

// For the pixels of `window`, row after row: columns and rows of the source as MapWay::toCells counts them.
std::vector<Coord> cellPlaces(const MapWay& way, const GridGeometry& grid, const CellWindow& window);

// How many of the source's cells a pixel of the grid takes in along each side of the source, where most of them do; 1, 1
// when nothing of the source is seen.
Coord cellsAPixel(const MapWay& way, const GridGeometry& grid);

}  // namespace vexa
