// A raster cut into tiles, counted in whole cells from its upper left corner: quotients of map units lose the last column
// of one raster in three.
//
//     const TileGrid tiles{grid, 1024, 1024};
//     for (const TilePlace& at : TileGrid::listed(tiles.window(area))) read(tiles.cellsOf(at));
#pragma once

#include "platform/raster_core/grid_geometry.h"

#include <vector>

namespace vexa {

struct TilePlace {
    int32_t column = 0, row = 0;  // in tiles
    bool operator==(const TilePlace&) const = default;
};
inline std::pair<int32_t, int32_t> rowAfterRow(const TilePlace& at) { return {at.row, at.column}; }  // to sort by

struct TileGrid {
    GridGeometry cells;
    int32_t width = 1, height = 1;  // of a tile, in cells; the last ones may be smaller

    CellWindow all() const;                                         // in tiles, as are the next ones
    CellWindow window(const Box2& area) const;                      // those with a cell in it; half a cell is none
    static std::vector<TilePlace> listed(const CellWindow& tiles);  // row after row
    std::vector<TilePlace> touched(const Shape& polygon) const;     // likewise
    CellWindow cellsOf(TilePlace tile) const;
    Box2 extentOf(TilePlace tile) const { return cells.extentOf(cellsOf(tile)); }
};

}  // namespace vexa
