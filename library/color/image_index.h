// A spatial index of the images of a mosaic: a regular grid whose cells list the images that touch them.
#pragma once

#include "platform/raster_core/grid_geometry.h"

#include <span>
#include <vector>

namespace vexa {

class ImageIndex {
public:
    explicit ImageIndex(std::span<const Box2> extents);
    // Indices, ascending, of the images whose extents share an area with this one. A common edge doesn't count.
    std::vector<int32_t> touching(const Box2& area) const;

private:
    CellWindow cellsOf(const Box2& area) const;
    std::vector<Box2> extents_;
    GridGeometry grid_;
    std::vector<std::vector<int32_t>> cells_;
};

}  // namespace vexa
