// A surface between scattered points in the space of an image, 512 cells wide whatever the image's size: how far away the camera's
// ground is, or anything else that is known at some pixels.
#pragma once

#include <vexa/geometry.h>
#include <vexa/function_raster.h>
#include <vexa/ref.h>

#include <span>
#include <vector>

namespace vexa {

// x goes right by columns, y up from the centre of the first pixel. A near-distance surface has holes where no point lies
// within 16 cells.
Ref<IFunctionRasterDataset> pointSurface(std::span<const WKSPointZ> points, int32_t columns, int32_t rows,
                                         vexaSurfaceMethod method);

// The corners of the image, each with the value of the nearest point, so that a surface reaches them; none without points.
std::vector<WKSPointZ> cornersLike(std::span<const WKSPointZ> points, int32_t columns, int32_t rows);

}  // namespace vexa
