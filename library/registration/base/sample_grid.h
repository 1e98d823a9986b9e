// Square blocks over a part of the map, each with the number of images that see it: where images are compared, and in how many
// places, is chosen among them.
//
//     SampleGrid grid(extent, 512 * cellSize);
//     for (const Shape& footprint : footprints) grid.add(footprint);
//     grid.exclude(lake);
//     grid.settle();
//     if (grid.at(column, row) > 1) match(grid.areaOf(column, row));
//
// Rows run down from the top. A rest of a fifth of a block makes another row or column. Images are counted in quarters of
// blocks, grown by half a block, and the best quarter counts, so that a block at their edges isn't lost.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/raster_core/grid_geometry.h"

#include <cstdint>
#include <vector>

namespace vexa {

class SampleGrid {
public:
    static constexpr uint8_t most = 254;  // that are counted; 255 is for those who mark blocks

    // Raises E_FAIL where the extent holds no block, or more than fit into memory.
    SampleGrid(const Box2& extent, double block);

    const GridGeometry& grid() const { return grid_; }
    Box2 areaOf(int32_t column, int32_t row) const { return grid_.extentOf({column, row, 1, 1}); }
    // Of the blocks that an area covers by more than a fifth; one at least, inside of the grid.
    CellWindow windowOf(const Box2& area) const;

    void add(const Shape& footprint);
    void exclude(const Shape& area);
    void keepOnly(const Shape& area);  // nothing outside of it
    void settle();                     // blocks have their counts only now

    uint8_t& at(int64_t column, int64_t row) { return blocks_[static_cast<size_t>(row * grid_.columns + column)]; }
    uint8_t at(int64_t column, int64_t row) const { return blocks_[static_cast<size_t>(row * grid_.columns + column)]; }

private:
    template<class Work> void forEachQuarter(const Shape& area, Work&& work);

    GridGeometry grid_, fine_;
    std::vector<uint8_t> quarters_, blocks_;
};

}  // namespace vexa
