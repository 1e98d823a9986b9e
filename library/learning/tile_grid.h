// The division of a raster into tiles. Tiles are counted in whole cells from the upper left corner. Divisions in map
// units would often lose the last column to rounding errors.
//
//     const TileGrid tiles{grid, 1024, 1024};
//     for (const TilePlace& at : TileGrid::listed(tiles.window(area))) read(tiles.cellsOf(at));
#pragma once

#include "platform/raster_core/grid_geometry.h"

#include <vector>

namespace vexa {

struct TilePlace {
    int32_t column = 0, row = 0;  // counted in tiles
    bool operator==(const TilePlace&) const = default;
};
inline std::pair<int32_t, int32_t> rowAfterRow(const TilePlace& at) { return {at.row, at.column}; }  // sort key

struct TileGrid {
    GridGeometry cells;
    int32_t width = 1, height = 1;  // size of a tile in cells; the last tiles may be smaller

    CellWindow allTiles() const;                // all tiles
    CellWindow window(const Box2& area) const;  // tiles with a cell in the area; half a cell doesn't count
    static std::vector<TilePlace> placesIn(const CellWindow& tiles);    // row by row
    std::vector<TilePlace> placesTouching(const Shape& polygon) const;  // tiles that the polygon touches, row by row
    CellWindow cellsOf(TilePlace tile) const;
    Box2 extentOf(TilePlace tile) const { return cells.extentOf(cellsOf(tile)); }
};

}  // namespace vexa
