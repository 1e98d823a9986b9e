// How far one surface lies above or below another, cell by cell: what has to be cut away from the first, and what has to be
// filled up, to make it the second.
#pragma once

#include "platform/raster_core/pixel_source_object.h"

#include <functional>

namespace vexa {

struct CutFill {
    double cut = 0, fill = 0;  // sums of heights above and, below 0, of heights below
    int64_t cutCells = 0, fillCells = 0, cells = 0;
};

// Fills a plane of floats with the heights of the cells of a grid; where there are none, cells become invalid.
using HeightsOf = std::function<void(const GridGeometry& grid, const Plane& heights)>;
HeightsOf heightsOf(const SourceBands& raster);  // between the raster's cells they are mixed

// Works on so many rows at a time, on several threads. `take` gets the differences row after row, as planes of floats.
CutFill cutAndFill(const GridGeometry& grid, const HeightsOf& surface, const HeightsOf& reference,
                   int32_t rowsAtOnce = 128,
                   const std::function<void(int32_t row, const Plane& differences)>& take = {});

// The blocks of a file that has to be written in whole ones; none has the size 0.
struct StorageBlocks {
    Coord corner;  // upper left
    int32_t width = 0, height = 0;
};
inline int32_t rowsFor(const StorageBlocks& blocks) { return blocks.height > 0 ? std::max(blocks.height, 512) : 128; }
// Whole cells, or whole blocks, over an area. Less than a fifth of a cell at the far edges is left out.
GridGeometry cellsOver(const Box2& area, double cellWidth, double cellHeight, const StorageBlocks& blocks = {});

}  // namespace vexa
