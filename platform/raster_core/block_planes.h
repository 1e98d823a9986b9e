// Gives kernels the planes of any pixel block, including blocks of a host's own class. The planes are valid as long as
// the block isn't resized.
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

// A new block of zeros, all of them valid.
Ref<IPixelBlock> newPixelBlock(const BlockShape& shape);

// Creates a point object, and reads one; null gives (0, 0).
Ref<IPnt> newPnt(double x, double y);
std::pair<double, double> coordsOf(IPnt* point);

}  // namespace vexa
