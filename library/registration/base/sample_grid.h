// Square blocks over a part of the map, each with the number of images that see it. Where images are compared, and in
// how many places, is chosen among these blocks.
//
//     SampleGrid grid(extent, 512 * cellSize);
//     for (const Shape& footprint : footprints) grid.add(footprint);
//     grid.exclude(lake);
//     grid.countImages();
//     if (grid.countAt(cell) > 1) match(grid.areaOf(cell));
//
// Rows run down from the top. More than a fifth of a block at an edge makes another row or column. Images are counted
// in quarters of blocks, grown by half a block, and the best quarter counts, so that blocks at the edges of images
// aren't lost.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/raster_core/grid_geometry.h"

#include <cstdint>
#include <vector>

namespace vexa {

class SampleGrid {
public:
    static constexpr uint8_t maxCount = 254;  // the highest count; 255 is left for callers who mark blocks

    // Raises E_FAIL when the extent holds no block, or more than fit into memory.
    SampleGrid(const Box2& extent, double block);

    using Cell = std::pair<int32_t, int32_t>;  // column and row of a block

    const GridGeometry& grid() const { return grid_; }
    Box2 areaOf(const Cell& cell) const { return grid_.extentOf({cell.first, cell.second, 1, 1}); }
    // The blocks that an area covers by more than a fifth. At least one, and all inside of the grid.
    CellWindow windowOf(const Box2& area) const;
    static std::vector<Cell> cellsIn(const CellWindow& window);      // column after column
    static CellWindow windowAround(const std::vector<Cell>& cells);  // the smallest one that holds them all

    void add(const Shape& footprint);
    void exclude(const Shape& area);
    void keepOnly(const Shape& area);  // excludes everything outside of the area
    void countImages();                // gives the blocks their counts, at the end

    uint8_t& countAt(int64_t column, int64_t row) { return blocks_[static_cast<size_t>(row * grid_.columns + column)]; }
    uint8_t& countAt(const Cell& cell) { return countAt(cell.first, cell.second); }

private:
    template<class Work> void forEachQuarter(const Shape& area, Work&& work);

    GridGeometry grid_, fine_;
    std::vector<uint8_t> quarters_, blocks_;
};

}  // namespace vexa
