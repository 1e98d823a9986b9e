// Which images lie where: a grid of cells that knows for each the images that touch it.
#pragma once

#include "platform/raster_core/grid_geometry.h"

#include <span>
#include <vector>

namespace vexa {

class ImageIndex {
public:
    explicit ImageIndex(std::span<const Box2> extents);
    // Those whose areas have more than an edge in common with this one, in rising order.
    std::vector<int32_t> touching(const Box2& area) const;

private:
    CellWindow cellsOf(const Box2& area) const;
    std::vector<Box2> extents_;
    GridGeometry grid_;
    std::vector<std::vector<int32_t>> cells_;
};

}  // namespace vexa
