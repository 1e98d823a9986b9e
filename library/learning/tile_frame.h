// A tile of a raster's cells, which may be turned about its middle: where it lies, what it shows, and where shapes lie in it.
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
    GridGeometry cells;          // of the raster
    double column = 0, row = 0;  // its upper left corner before it is turned
    int32_t width = 0, height = 0;
    double angle = 0;  // in degrees, against the clock

    // As near to the middle as whole cells allow, unless it is turned.
    static TileFrame around(const GridGeometry& cells, Coord centre, int32_t width, int32_t height, double angle = 0);

    Box2 extent() const;  // before it is turned
    Shape footprint() const;
    std::array<double, 6> transform() const;  // from its pixels to the map, as files tell it
    Shape inPixels(const Shape& onMap) const;
};

// All bands in their common type; what lies beyond the raster is invalid.
Ref<IPixelBlock> readTile(IRaster* raster, const TileFrame& tile, rstResamplingTypes method = ResampleNearest);

// The pixels of a tile that a polygon in its pixels covers.
PolygonRasterizer pixelsIn(const Shape& polygon, int32_t width, int32_t height);
void blackenAround(const Shape& polygon, std::span<const Plane> planes);  // all others become 0, valid or not
void hideAround(const Shape& polygon, std::span<const Plane> planes);     // all others become invalid

}  // namespace vexa
