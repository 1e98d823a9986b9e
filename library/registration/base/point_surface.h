// Interpolates surfaces between scattered points.
#pragma once

#include <vexa/geometry.h>
#include <vexa/function_raster.h>
#include <vexa/ref.h>

#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"

#include <span>
#include <vector>

namespace vexa {

// Interpolates the heights of points in any grid. Points count up to the distance `reach`, unless it is 0. A mask keeps
// what lies in it.
Ref<IFunctionRasterDataset> surfaceThrough(const Shape& points, const GridGeometry& grid, const SpatialReference& map,
                                           vexaSurfaceMethod method, double reach = 0, const Shape& mask = {});

// Interpolates in the space of an image, in 512 columns whatever the image's size: the distance of the ground from the
// camera, or anything else that is known at some pixels. x leads right by columns, y up from the centre of the first
// pixel. A near-distance surface has holes where no point lies within 16 cells.
Ref<IFunctionRasterDataset> pointSurface(std::span<const WKSPointZ> points, int32_t columns, int32_t rows,
                                         vexaSurfaceMethod method);

// The corners of an image, each with the value of the nearest point, so that a surface reaches them. Empty without
// points.
std::vector<WKSPointZ> cornersLike(std::span<const WKSPointZ> points, int32_t columns, int32_t rows);

}  // namespace vexa
