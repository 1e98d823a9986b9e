// Cut and fill: the volume to remove from a surface, and the volume to add to it, to reshape it into a reference
// surface. It is computed cell by cell.
#pragma once

#include "platform/raster_core/pixel_source_object.h"

#include <functional>
#include <optional>

namespace vexa {

struct CutFill {
    double cutSum = 0, fillSum = 0;  // sums of positive and of negative height differences
    int64_t cutCells = 0, fillCells = 0, cells = 0;
};

// Fills a plane of floats with the heights of a grid's cells. Cells without a height become invalid.
using HeightsOf = std::function<void(const GridGeometry& grid, const Plane& heights)>;
HeightsOf heightsOf(const SourceBands& raster);  // interpolated bilinearly between the raster's cells

// Processes blocks of rows on several threads. `take` receives the differences in order of the rows, as
// planes of floats.
CutFill cutAndFill(const GridGeometry& grid, const HeightsOf& surface, const HeightsOf& reference,
                   const std::function<void(int32_t row, const Plane& differences)>& take = {});

// A grid of whole cells over the area; with a `corner`, its cells are aligned with those of a grid that begins there. A
// remainder of less than a fifth of a cell at the right or lower edge is dropped.
GridGeometry cellsOver(const Box2& area, double cellWidth, double cellHeight, const std::optional<Coord>& corner = {});

}  // namespace vexa
