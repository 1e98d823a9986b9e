/*
 * Builds raster datasets that interpolate a surface through points. The general function passes
 * points, grid, method and mask to a raster function. The other one lays a grid over an image and
 * calls it with points in the image's pixels. There x is the column and y the negative row, with
 * whole numbers at pixel centres, so an image begins at -0.5, 0.5.
 */
#include "registration/base/point_surface.h"

#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"

#include <algorithm>
#include <cmath>

namespace vexa {

Ref<IFunctionRasterDataset> surfaceThrough(const Shape& points, const GridGeometry& grid, const SpatialReference& map,
                                           vexaSurfaceMethod method, double reach, const Shape& mask) {
    // Without a known map the reference stays null, as for points in the pixels of an image.
    const Ref<ISpatialReference> reference = map.isKnown() ? newReference(map) : nullptr;
    const auto info = create<IRasterInfoEdit>(classes::RasterInfo);
    check(info->put_CellSize(newPnt(grid.cellWidth, grid.cellHeight).get()));
    check(info->put_PixelType(PT_F32));
    check(info->putref_Extent(newEnvelope(grid.extent(), reference.get()).get()));
    if (reference) check(info->putref_SpatialReference(reference.get()));
    const auto arguments = create<IPointSurfaceFunctionArguments>(classes::PointSurfaceFunctionArguments);
    check(arguments->putref_Geometry(newGeometry(points, reference.get()).get()));
    check(arguments->put_Method(method));
    check(arguments->putref_RasterInfo(info.query<IRasterInfo>().get()));
    // A reach of 0 sets no distance and leaves the function's arguments as they were created.
    if (reach > 0) check(arguments->put_SearchDistance(reach));
    if (!mask.isEmpty()) check(arguments->putref_Mask(newGeometry(mask, reference.get()).get()));
    const auto surface = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(surface->Init(create<IUnknown>(classes::PointSurfaceFunction).get(), arguments.get()));
    return surface;
}

Ref<IFunctionRasterDataset> pointSurface(std::span<const WKSPointZ> points, int32_t columns, int32_t rows,
                                         vexaSurfaceMethod method) {
    if (columns < 1 || rows < 1) fail(E_INVALIDARG, "The image has no pixels.");
    Shape multipoint{.kind = ShapeKind::multipoint};
    for (const WKSPointZ& p : points) {
        multipoint.points.push_back({p.x, p.y});
        // Heights are kept beside the points, one for each and in the same order.
        multipoint.z.push_back(p.z);
    }
    // The grid is 512 cells wide whatever the size of the image. With 10240 columns and 5120 rows
    // a cell measures 20 pixels, and the grid has 256 rows.
    const double cell = columns / 512.0;
    const auto cellsIn = [&](int32_t pixels) { return static_cast<int32_t>(std::floor(pixels / cell + 0.5)); };
    // Very flat images still get one row: 5 pixels at a cell of 20 would round to 0. The search
    // distance is then 16 cells, or 320 pixels.
    return surfaceThrough(multipoint, {-0.5, 0.5, cell, cell, cellsIn(columns), std::max(cellsIn(rows), 1)}, {}, method,
                          method == SurfaceNearDistance ? 16 * cell : 0);
}

std::vector<WKSPointZ> cornersLike(std::span<const WKSPointZ> points, int32_t columns, int32_t rows) {
    if (points.empty()) return {};
    // These are the outer edges of the last pixels: 4 columns and 3 rows end at 3.5 and -2.5.
    const double right = columns - 0.5, low = 0.5 - rows;
    std::vector<WKSPointZ> corners{{-0.5, 0.5}, {right, 0.5}, {right, low}, {-0.5, low}};
    // Each corner takes the height of the point nearest to it in plan. The list isn't empty here,
    // so there is one.
    for (WKSPointZ& corner : corners)
        corner.z = std::ranges::min_element(points, {}, [&](const WKSPointZ& p) {
                       return (p.x - corner.x) * (p.x - corner.x) + (p.y - corner.y) * (p.y - corner.y);
                   })->z;
    return corners;
}

}  // namespace vexa
