// A cache of decompressed tiles that threads share. GDAL's own cache belongs to one dataset, and so to one thread.
// Where the areas of several threads overlap, as in reprojected rasters, each would decompress the same blocks again.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"

#include <functional>
#include <memory>
#include <span>
#include <vector>

namespace vexa {

// Fills planes with pixels of a raster, tile by tile. `read` is called for tiles that aren't cached. `revision` is
// unique to the raster and its state; `firstBand` is the band of the first plane.
void readSharedTiles(uint64_t revision, int32_t firstBand, const CellWindow& window, std::span<const Plane> planes,
                     const GridGeometry& grid, int32_t tileWidth, int32_t tileHeight,
                     const std::function<void(const CellWindow& tile, std::span<const Plane> planes)>& read);

void forgetSharedTiles(uint64_t revision);

}  // namespace vexa
