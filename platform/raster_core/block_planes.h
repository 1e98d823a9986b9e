// The planes of any pixel block, whoever made it, as kernels see them. They are good as long as the block keeps its
// layout.
#pragma once

#include <vexa/pixel.h>
#include <vexa/ref.h>

#include "platform/raster_core/plane_view.h"

#include <vector>

namespace vexa {

struct BlockShape {
    int32_t planes = 0, width = 0, height = 0;
    rstPixelType type = PT_U8;
    bool operator==(const BlockShape&) const = default;
};

BlockShape shapeOf(IPixelBlock* block);
Plane planeOf(IPixelBlock* block, int32_t plane);
std::vector<Plane> planesOf(IPixelBlock* block);

// A new block with zeros that are all valid.
Ref<IPixelBlock> newPixelBlock(const BlockShape& shape);

// A point, and what a point says; a null one says (0, 0).
Ref<IPnt> newPnt(double x, double y);
std::pair<double, double> coordsOf(IPnt* point);

}  // namespace vexa
