#include "registration/base/point_surface.h"

#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"

#include <algorithm>
#include <cmath>

namespace vexa {

Ref<IFunctionRasterDataset> pointSurface(std::span<const WKSPointZ> points, int32_t columns, int32_t rows,
                                         vexaSurfaceMethod method) {
    if (columns < 1 || rows < 1) fail(E_INVALIDARG, "An image without pixels has no surface.");
    Shape scattered{.kind = ShapeKind::multipoint};
    for (const WKSPointZ& p : points) scattered.points.push_back({p.x, p.y}), scattered.z.push_back(p.z);
    const double cell = columns / 512.0, width = std::floor(columns / cell + 0.5) * cell,
                 height = std::max(std::floor(rows / cell + 0.5), 1.0) * cell;
    const auto grid = create<IRasterInfoEdit>(classes::RasterInfo);
    check(grid->put_CellSize(newPnt(cell, cell).get()));
    check(grid->put_PixelType(PT_F32));
    check(grid->putref_Extent(newEnvelope({-0.5, 0.5 - height, width - 0.5, 0.5}).get()));
    const auto arguments = create<IPointSurfaceFunctionArguments>(classes::PointSurfaceFunctionArguments);
    check(arguments->putref_Geometry(newGeometry(scattered).get()));
    check(arguments->put_Method(method));
    check(arguments->putref_RasterInfo(grid.query<IRasterInfo>().get()));
    if (method == SurfaceNearDistance) check(arguments->put_SearchDistance(16 * cell));
    const auto surface = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(surface->Init(create<IUnknown>(classes::PointSurfaceFunction).get(), arguments.get()));
    return surface;
}

std::vector<WKSPointZ> cornersLike(std::span<const WKSPointZ> points, int32_t columns, int32_t rows) {
    if (points.empty()) return {};
    const double right = columns - 0.5, low = 0.5 - rows;
    std::vector<WKSPointZ> corners{{-0.5, 0.5}, {right, 0.5}, {right, low}, {-0.5, low}};
    for (WKSPointZ& corner : corners)
        corner.z = std::ranges::min_element(points, {}, [&](const WKSPointZ& p) {
                       return (p.x - corner.x) * (p.x - corner.x) + (p.y - corner.y) * (p.y - corner.y);
                   })->z;
    return corners;
}

}  // namespace vexa
