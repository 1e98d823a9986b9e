/*
 * Checks requests for stored blocks and hands them, as cell positions, to the virtual methods of
 * the derived class. Reading and writing both take the shape from blocksShape, turn block indices
 * into the block's upper left cell and refuse positions outside the grid. Reading also accepts
 * pyramid levels, whose grids gridOfLevel derives from the full one.
 */
#include "raster/raw_blocks.h"

#include "platform/com/give.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/raster_info_object.h"

namespace vexa {

GridGeometry gridOfLevel(const GridGeometry& grid, int32_t level) {
    const int64_t step = int64_t{1} << level;
    // Rounds up, so that cells left over at the right or bottom edge still count: at level 3 the
    // step is 8, and 1001 columns give (1001 + 7) / 8 = 126.
    const auto parts = [&](int32_t cells) { return static_cast<int32_t>((cells + step - 1) / step); };
    return {grid.left,
            grid.top,
            grid.cellWidth * static_cast<double>(step),
            grid.cellHeight * static_cast<double>(step),
            parts(grid.columns),
            parts(grid.rows)};
}

HRESULT RawBlocks::get_RasterInfo(IRasterInfo** info) {
    if (!info) return E_POINTER;
    return guarded([&] { return give(info, newRasterInfo(*blocksShape())); });
}
HRESULT RawBlocks::CreatePixelBlock(IPixelBlock** block) {
    if (!block) return E_POINTER;
    return guarded([&] {
        const auto shape = blocksShape();
        const auto bands = static_cast<int32_t>(shape->bands.size());
        return give(block, newPixelBlock({bands, shape->blockWidth, shape->blockHeight, shape->type()}));
    });
}
HRESULT RawBlocks::ReadBlock(int32_t level, int32_t column, int32_t row, int32_t band, IPixelBlock* block) {
    if (!block) return E_POINTER;
    return guarded([&] {
        const auto shape = blocksShape();
        // Level 0 is the full raster, so with 2 pyramid levels 0 to 2 are valid. A negative level
        // has to be refused before gridOfLevel shifts by it.
        if (level < 0 || level > std::min<int64_t>(shape->levels.size(), 30) || band >= std::ssize(shape->bands))
            fail(E_INVALIDARG, "There is no such level or band.");
        const GridGeometry grid = gridOfLevel(shape->grid, level);
        // Multiplied in 64 bits: column 100000 of blocks 65536 wide starts at 6553600000. Once the
        // next check has passed, the position is below an int32_t size and can be narrowed.
        const int64_t x = int64_t{column} * shape->blockWidth, y = int64_t{row} * shape->blockHeight;
        if (x < 0 || y < 0 || x >= grid.columns || y >= grid.rows) fail(E_INVALIDARG, "There is no such block.");
        readBlock(level, static_cast<int32_t>(x), static_cast<int32_t>(y), band, block);
    });
}
HRESULT RawBlocks::WriteBlock(int32_t level, int32_t column, int32_t row, int32_t band, IPixelBlock* block) {
    if (!block) return E_POINTER;
    if (level != 0) return E_INVALIDARG;  // pyramids are computed from the pixels
    return guarded([&] {
        const auto shape = blocksShape();
        const int64_t x = int64_t{column} * shape->blockWidth, y = int64_t{row} * shape->blockHeight;
        if (x < 0 || y < 0 || x >= shape->grid.columns || y >= shape->grid.rows || band >= std::ssize(shape->bands))
            fail(E_INVALIDARG, "There is no such block.");
        writeBlock(static_cast<int32_t>(x), static_cast<int32_t>(y), band, block);
    });
}
HRESULT RawBlocks::Flush() {
    return guarded([&] { flushBlocks(); });
}

}  // namespace vexa
