// The cells of a grid that a polygon covers, as runs: row by row from the top, each from its first to its last column.
// A cell is covered when its centre lies inside, so polygons side by side share no cell and leave none out.
//
//     PolygonRasterizer cells(grid, part);
//     cells.add(polygon);
//     for (PolygonRasterizer::Run run; cells.next(run);) fill(run.row, run.first, run.last);
#pragma once

#include "platform/geometry/shape.h"
#include "platform/raster_core/grid_geometry.h"

namespace vexa {

class PolygonRasterizer {
public:
    struct Run {
        int32_t row, first, last;  // columns, the last included
        double left, right;        // where the polygon itself begins and ends on the row's middle line
    };

    // The part of the grid that is of interest; it may lie beyond it.
    PolygonRasterizer(const GridGeometry& grid, const CellWindow& part);
    void add(const Shape& polygon);  // holes and overlaps count by the even-odd rule over all that was added
    bool next(Run& run);
    void restart();

private:
    struct Edge {
        double x, start, slope;  // where it begins, in rows, and how far it goes aside on each
        int32_t from, to;
        // Worked out anew for every row: the same cells come out whatever part of the grid is asked for.
        double at(int32_t row) const { return x + (row - start) * slope; }
    };
    bool nextRow();

    const GridGeometry grid_;
    const int32_t firstColumn_, firstRow_, endColumn_, endRow_;
    std::vector<Edge> edges_;  // by their first row
    std::vector<Edge> active_;
    std::vector<double> crossings_;
    size_t nextEdge_ = 0, nextCrossing_ = 0;
    int32_t row_ = 0;
    bool sorted_ = false;
};

}  // namespace vexa
