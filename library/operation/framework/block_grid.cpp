/*
 * Widens an extent to the whole tiles that it touches and clips them to the raster; an extent
 * without cells in the raster raises E_INVALIDARG.
 */
#include "operation/framework/block_grid.h"

#include "platform/com/error.h"

namespace vexa {

Box touchedPart(const GridGeometry& cells, const Box2* extent, int32_t tileWidth, int32_t tileHeight) {
    const Box fullBox{0, 0, cells.columns, cells.rows};
    if (!extent) return fullBox;
    const CellWindow window =
        cells.window(*extent, CellRounding::nearest).intersection({0, 0, cells.columns, cells.rows});
    if (window.isEmpty()) fail(E_INVALIDARG, "The extent lies beside the raster.");
    const auto before = [](int64_t at, int32_t tile) { return static_cast<int32_t>(at / tile * tile); };
    const auto after = [](int64_t at, int32_t tile) { return static_cast<int32_t>((at + tile - 1) / tile * tile); };
    const int32_t column = before(window.column, tileWidth), row = before(window.row, tileHeight);
    // The last tile may reach past the raster: with 300 columns, tiles of 128 and a window from
    // 200 to 290, the columns 128 to 384 are cut to 300.
    return fmm::intersection(fullBox, {column, row, after(window.column + window.columns, tileWidth) - column,
                                       after(window.row + window.rows, tileHeight) - row});
}

}  // namespace vexa
