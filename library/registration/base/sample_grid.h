// Square blocks over a part of the map, each with the number of images that see it. Where images are compared, and in
// how many places, is chosen among these blocks.
//
//     SampleGrid grid(extent, 512 * cellSize);
//     for (const Shape& footprint : footprints) grid.add(footprint);
//     grid.exclude(lake);
//     grid.settle();
//     if (grid.at(column, row) > 1) match(grid.areaOf(column, row));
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
    static constexpr uint8_t most = 254;  // the highest count; 255 is left for callers who mark blocks

    // Raises E_FAIL when the extent holds no block, or more than fit into memory.
    SampleGrid(const Box2& extent, double block);

    const GridGeometry& grid() const { return grid_; }
    Box2 areaOf(int32_t column, int32_t row) const { return grid_.extentOf({column, row, 1, 1}); }
    // The blocks that an area covers by more than a fifth. At least one, and all inside of the grid.
    CellWindow windowOf(const Box2& area) const;

    void add(const Shape& footprint);
    void exclude(const Shape& area);
    void keepOnly(const Shape& area);  // excludes everything outside of the area
    void settle();                     // gives the blocks their counts, at the end

    uint8_t& at(int64_t column, int64_t row) { return blocks_[static_cast<size_t>(row * grid_.columns + column)]; }
    uint8_t at(int64_t column, int64_t row) const { return blocks_[static_cast<size_t>(row * grid_.columns + column)]; }

private:
    template<class Work> void forEachQuarter(const Shape& area, Work&& work);

    GridGeometry grid_, fine_;
    std::vector<uint8_t> quarters_, blocks_;
};

}  // namespace vexa
