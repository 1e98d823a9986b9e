/*
 * Finds which tiles of a raster an area or a polygon touches, and which cells a tile covers. The
 * arithmetic is done in whole cells, and windows are clipped to the raster. For polygons, the
 * window of the bounding box gives the candidates, which are then halved again and again, so that
 * large parts inside or outside are settled with one test.
 */
#include "learning/tile_grid.h"

#include "platform/geometry/shape_algebra.h"

namespace vexa {
namespace {

// Marks the touched tiles among `tiles`. `isTouched` has one entry for each tile of `all`, row by
// row, which is also the order of placesIn.
void collect(const TileGrid& grid, const CellWindow& tiles, const PreparedShape& area, std::vector<char>& isTouched,
             const CellWindow& all) {
    if (tiles.isEmpty()) return;
    const Box2 first = grid.extentOf({static_cast<int32_t>(tiles.column), static_cast<int32_t>(tiles.row)});
    const Box2 last = grid.extentOf(
        {static_cast<int32_t>(tiles.column + tiles.columns - 1), static_cast<int32_t>(tiles.row + tiles.rows - 1)});
    const Shape box = polygonOf({first.xMin, last.yMin, last.xMax, first.yMax});
    if (!area.isRelated(Relation::intersects, box)) return;
    // If the polygon contains the whole box, its tiles are marked without further tests.
    const bool inside = area.isRelated(Relation::contains, box);
    if (inside || (tiles.columns == 1 && tiles.rows == 1)) {
        for (const TilePlace& at : TileGrid::placesIn(tiles))
            isTouched[static_cast<size_t>((at.row - all.row) * all.columns + at.column - all.column)] = 1;
        return;
    }
    // Splits the longer side, which has at least two tiles here, so neither half is empty and the
    // recursion ends. Five columns become two and three.
    CellWindow half = tiles, otherHalf = tiles;
    if (tiles.columns >= tiles.rows) {
        half.columns = tiles.columns / 2;
        otherHalf.column += half.columns;
        otherHalf.columns -= half.columns;
    } else {
        half.rows = tiles.rows / 2;
        otherHalf.row += half.rows;
        otherHalf.rows -= half.rows;
    }
    collect(grid, half, area, isTouched, all);
    collect(grid, otherHalf, area, isTouched, all);
}

}  // namespace

// Rounds up, so 769 rows in tiles of 256 make four rows of tiles. The 64-bit sum can't overflow.
CellWindow TileGrid::allTiles() const {
    return {0, 0, (int64_t{cells.columns} + width - 1) / width, (int64_t{cells.rows} + height - 1) / height};
}

CellWindow TileGrid::window(const Box2& area) const {
    const CellWindow touched =
        cells.window(area, CellRounding::nearest).intersection({0, 0, cells.columns, cells.rows});
    // Without this, an empty window at cell 0 would count as one tile, as -1 / width + 1 is 1.
    if (touched.isEmpty()) return {};
    // The last tile is found from the last touched cell, not from the one after it. With tiles of
    // 10, cells 5 to 19 give tiles 0 and 1; cell 20 would add a third.
    const int64_t column = touched.column / width, row = touched.row / height;
    return {column, row, (touched.column + touched.columns - 1) / width - column + 1,
            (touched.row + touched.rows - 1) / height - row + 1};
}

std::vector<TilePlace> TileGrid::placesIn(const CellWindow& tiles) {
    std::vector<TilePlace> places;
    for (int64_t row = tiles.row; row < tiles.row + tiles.rows; ++row)
        for (int64_t column = tiles.column; column < tiles.column + tiles.columns; ++column)
            places.push_back({static_cast<int32_t>(column), static_cast<int32_t>(row)});
    return places;
}

std::vector<TilePlace> TileGrid::placesTouching(const Shape& polygon) const {
    const CellWindow near = window(vexa::extentOf(polygon));
    std::vector<char> found(static_cast<size_t>(near.columns * near.rows));
    collect(*this, near, PreparedShape(polygon), found, near);
    std::vector<TilePlace> places = placesIn(near);
    // Moves the touched places to the front, which keeps their order.
    size_t kept = 0;
    for (size_t i = 0; i < places.size(); ++i)
        if (found[i]) places[kept++] = places[i];
    places.resize(kept);
    return places;
}

// Clipping shortens the last tiles: of 769 rows, the fourth tile of 256 has just one.
CellWindow TileGrid::cellsOf(TilePlace tile) const {
    return CellWindow{int64_t{tile.column} * width, int64_t{tile.row} * height, width, height}.intersection(
        {0, 0, cells.columns, cells.rows});
}

}  // namespace vexa
