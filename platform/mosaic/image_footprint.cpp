/*
 * Computes where an image lies in the map of the catalog, and how large its cells are there. The
 * outline starts as the extent of the grid in the image's own coordinates, goes through the
 * image's transform if there is one, and is then projected if both references are known. The cell
 * size takes the same steps, each time before the outline is replaced, because it is measured over
 * the extent from before the step.
 */
#include "platform/mosaic/image_footprint.h"

#include <vexa/camera.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/core/pack.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/shape_algebra.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Moves the footprint through the image's transform, which may bend straight edges. Returns the reference of the
// result.
SpatialReference move(Footprint& footprint, double& width, double& height, const ItemRecord& image) {
    const auto xform = UnpackObject(image.xform).query<IGeodataXform>();
    if (!xform) fail(E_FAIL, "What brings the image into the map is no transform.");
    const Box2 area = extentOf(footprint.shape);
    check(xform->TransformCellsize(TransformForward, &width, &height, newEnvelope(area).get()));
    if (xform.query<IFrameXform>()) {  // the view of an oblique photo may end at the horizon
        Ref<IGeometry> seen;
        check(xform.query<IGeodataXform2>()->ComputeFootprint(
            TransformForward, newEnvelope(area).query<IGeometry>().get(), 64, seen.out()));
        footprint.shape = shapeOf(seen.get());
    } else {
        bool isWhole = false;
        // Tries 16 parts for the longer side, then 64: an extent of 6400 gets segments of 400,
        // then of 100. Each round starts from the area again, because the points were overwritten
        // with their places in the map.
        for (double parts = 16; parts <= 64 && !isWhole; parts *= 4) {  // the horizon needs shorter segments
            footprint.shape = densified(polygonOf(area), std::max(area.width(), area.height()) / parts);
            std::vector<WKSPoint> points;
            for (const Coord p : footprint.shape.points) points.push_back({p.x, p.y});
            check(xform->Transform(TransformForward, static_cast<int32_t>(points.size()), points.data()));
            for (size_t i = 0; i < points.size(); ++i) footprint.shape.points[i] = {points[i].x, points[i].y};
            // A finite sum means that both coordinates are finite, so one test finds a point that
            // has no place on the ground.
            isWhole = std::ranges::all_of(points, [](const WKSPoint& p) { return std::isfinite(p.x + p.y); });
        }
        if (!isWhole) {  // the transform tells how far away the ground ends
            const Ref<IEnvelope> ground = newEnvelope(area);
            check(xform->TransformExtent(TransformForward, ground.get()));
            footprint.shape = intersectionOf(footprint.shape, polygonOf(boxOf(ground.get())));
            if (footprint.shape.isEmpty()) fail(E_FAIL, "The image has no place in the map.");
        }
    }
    Ref<ISpatialReference> reference;
    check(xform->get_SpatialReference(reference.out()));
    return systemOf(reference.get());
}

}  // namespace

Footprint footprintOf(const ItemRecord& image, const SpatialReference& catalog) {
    const RasterInfo& raster = image.raster;
    if (image.xform.empty() && !raster.transform && catalog.isKnown()) {
        // Initialize raises an error that says what a photo lacks.
        const auto told = image.properties.lower_bound("EXIF_");
        // lower_bound finds the first name that isn't below the prefix. It may belong to something
        // else, so the prefix is tested again.
        if (told != image.properties.end() && told->first.starts_with("EXIF_"))  // a photo
            check(create<ICustomXform>(classes::FrameXform)->Initialize(Bstr(raster.path), nullptr));
        // A photo gets here, too, if Initialize finds nothing to complain about.
        fail(E_FAIL, "The image has no place in the map.");
    }
    const GridGeometry grid = raster.grid();
    Footprint footprint{.shape = polygonOf(grid.extent())};
    double width = grid.cellWidth, height = grid.cellHeight;
    const SpatialReference reference = image.xform.empty() ? raster.reference : move(footprint, width, height, image);

    // If the image or the catalog has no reference, both are taken to be in the same.
    footprint.isReferenceAssumed = catalog.isKnown() && !reference.isKnown();
    if (reference.isKnown() && catalog.isKnown()) {
        const bool isMeasured = ProjectCellSize(width, height, reference, catalog, extentOf(footprint.shape));
        footprint.shape = projected(footprint.shape, Projection(reference.withVertical(0), catalog.withVertical(0)));
        if (!isMeasured || footprint.shape.isEmpty())
            fail(E_FAIL, "The image lies where the catalog's reference doesn't reach.");
    }
    // Cells that aren't square count with the mean of their sides: 2 by 4 gives 3.
    footprint.finestCell = footprint.coarsestCell = (width + height) / 2;
    // The last pyramid level sets the coarsest cell: if it has 625 of 10000 columns, its cells are
    // 16 times as large as the finest. Without pyramids both stay equal.
    if (!raster.bands.empty() && !raster.bands.front().pyramids.empty())
        footprint.coarsestCell *= double(raster.columns) / raster.bands.front().pyramids.back().first;
    return footprint;
}

}  // namespace vexa
