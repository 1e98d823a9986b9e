// Cut and fill: the volume to remove from a surface, and the volume to add to it, to reshape it into a reference
// surface. It is computed cell by cell.
#pragma once

#include "platform/raster_core/pixel_source_object.h"

#include <functional>

namespace vexa {

struct CutFill {
    double cut = 0, fill = 0;  // sums of positive and of negative height differences
    int64_t cutCells = 0, fillCells = 0, cells = 0;
};

// Fills a plane of floats with the heights of a grid's cells. Cells without a height become invalid.
using HeightsOf = std::function<void(const GridGeometry& grid, const Plane& heights)>;
HeightsOf heightsOf(const SourceBands& raster);  // interpolated bilinearly between the raster's cells

// Processes blocks of `rowsAtOnce` rows on several threads. `take` receives the differences in order of the rows, as
// planes of floats.
CutFill cutAndFill(const GridGeometry& grid, const HeightsOf& surface, const HeightsOf& reference,
                   int32_t rowsAtOnce = 128,
                   const std::function<void(int32_t row, const Plane& differences)>& take = {});

// The block layout of an output file that is written in whole blocks. A width of 0 means that any cells can be written.
struct StorageBlocks {
    Coord corner;  // upper left
    int32_t width = 0, height = 0;
};
inline int32_t rowsFor(const StorageBlocks& blocks) { return blocks.height > 0 ? std::max(blocks.height, 512) : 128; }
// A grid over the area, in whole cells or whole blocks. A remainder of less than a fifth of a cell at the right or
// lower edge is dropped.
GridGeometry cellsOver(const Box2& area, double cellWidth, double cellHeight, const StorageBlocks& blocks = {});

}  // namespace vexa
