// A rectangular part of a raster, optionally rotated about its centre. It is used to cut out chips and to convert
// shapes into their pixel coordinates.
//
//     const TileFrame tile{grid, 256, 512, 64, 64, 30};   // at column 256 and row 512, turned by 30 degrees
//     const Ref<IPixelBlock> chip = readTile(raster, tile, ResampleBilinear);
//     const Shape label = tile.inPixels(feature);         // x to the right, y down, from the chip's upper left corner
#pragma once

#include <vexa/raster.h>
#include <vexa/ref.h>

#include "platform/raster_core/plane_view.h"
#include "platform/raster_core/polygon_rasterizer.h"

namespace vexa {

struct TileFrame {
    GridGeometry cells;          // grid of the raster
    double column = 0, row = 0;  // upper left corner before rotation
    int32_t width = 0, height = 0;
    double angle = 0;  // in degrees, counterclockwise

    // Without rotation the frame is aligned with the cells nearest to the centre.
    static TileFrame frameAround(const GridGeometry& cells, Coord centre, int32_t width, int32_t height,
                                 double angle = 0);

    Box2 extent() const;  // before rotation
    Shape footprint() const;
    std::array<double, 6> transform() const;  // from its pixels to the map, in the order of a geotransform
    Shape inPixels(const Shape& onMap) const;
};

// Reads all bands in their common pixel type. Pixels beyond the raster are invalid.
Ref<IPixelBlock> readTile(IRaster* raster, const TileFrame& tile, rstResamplingTypes method = ResampleNearest);

// The lines of a shape, or the outer rings of a polygon, as shapes of their own; holes are left out.
std::vector<Shape> partsOf(const Shape& shape);

// Rasterizes a polygon that is given in the tile's pixel coordinates.
PolygonRasterizer pixelsIn(const Shape& polygon, int32_t width, int32_t height);
// Sets the pixels outside of the polygon to 0; their validity stays.
void blackenAround(const Shape& polygon, std::span<const Plane> planes);
void hideAround(const Shape& polygon, std::span<const Plane> planes);  // invalidates the pixels outside of the polygon

}  // namespace vexa
