// Rasterises polygons by the scan-line method. The covered cells are returned as runs, row by row from the top. A cell
// is covered when its centre lies inside, so adjacent polygons neither share cells nor leave gaps.
//
//     PolygonRasterizer cells(grid, part);
//     cells.add(polygon);
//     for (PolygonRasterizer::Run run; cells.nextRun(run);) fill(run.row, run.firstColumn, run.lastColumn);
#pragma once

#include "platform/geometry/shape.h"
#include "platform/raster_core/grid_geometry.h"

namespace vexa {

class PolygonRasterizer {
public:
    struct Run {
        int32_t row, firstColumn, lastColumn;  // columns, including the last one
        double left, right;                    // the exact ends of the polygon on the centre line of the row
    };

    // `part` is the range of cells to compute; it may go beyond the grid.
    PolygonRasterizer(const GridGeometry& grid, const CellWindow& part);
    void add(const Shape& polygon);  // by the even-odd rule over all polygons that were added
    bool nextRun(Run& run);
    void restart();

private:
    struct Edge {
        double x, start, slope;  // x and row of the upper end; change of x per row
        int32_t firstRow, endRow;
        // Adding `slope` row by row would accumulate errors that depend on the first row of the requested part.
        double xAt(int32_t row) const { return x + (row - start) * slope; }
    };
    bool nextRow();

    const GridGeometry grid_;
    const int32_t firstColumn_, firstRow_, endColumn_, endRow_;
    std::vector<Edge> edges_;  // sorted by their first row
    std::vector<Edge> active_;
    std::vector<double> crossings_;
    size_t nextEdge_ = 0, nextCrossing_ = 0;
    int32_t row_ = 0;
    bool isSorted_ = false;
};

}  // namespace vexa
