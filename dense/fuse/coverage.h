// Tells how many clouds have looked at a place. A pair of photos that shows the places around a cell, but tells nothing of
// the cell itself, found no height there that both photos share. So water stays empty, where one pair sees a false height
// now and then, and the rim of a flight doesn't, which only one pair shows at all.
//
// A pair also looks where it finds little, as on smooth metal: everywhere within the outline of its points.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/raster_core/grid_geometry.h"

#include <span>
#include <vector>

namespace vexa {

class Coverage {
public:
    Coverage(const CellWindow& window, size_t clouds);

    void add(size_t cell, size_t cloud);  // a point; cells are counted row by row in the window
    // After the last point. `outlines` are polygons around all points of each cloud, in cells.
    void finish(std::span<const Shape> outlines);

    int32_t covering(size_t cell) const { return covering_[partOf(cell)]; }  // clouds with points in half of the cells
    int32_t touching(size_t cell) const { return touching_[partOf(cell)]; }  // those with any number worth mentioning
    int32_t looking(size_t cell) const { return looking_[partOf(cell)]; }  // those with points around it, even far away
    bool isCoveredBy(size_t cell, size_t cloud) const { return counts_[cloud][partOf(cell)] >= half; }

private:
    // Cells are counted in parts. Tiles have the same ones, so that their windows don't matter.
    static constexpr int64_t width = 8;
    static constexpr uint16_t half = 9 * width * width / 2;  // of the cells in a part and in the eight around it

    size_t partOf(size_t cell) const;

    const CellWindow window_;
    const int64_t left_, bottom_, columns_, rows_;  // of the parts
    std::vector<std::vector<uint16_t>> counts_;     // of points in and around each part, for each cloud
    std::vector<uint16_t> covering_, touching_, looking_;
};

}  // namespace vexa
