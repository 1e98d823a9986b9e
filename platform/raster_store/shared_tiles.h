// Unpacked parts of files that several threads read at once. GDAL keeps what it has unpacked for one handle, and so for one
// thread: where the threads' shares overlap, as in projected rasters, each would unpack the same blocks again.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/owned_plane.h"

#include <functional>
#include <memory>
#include <span>
#include <vector>

namespace vexa {

// Fills planes with cells of one raster, tile by tile; `read` gives those tiles that nobody has read yet. `revision` is the
// raster's, which no other one has; `first` the band of the first plane.
void readSharedTiles(uint64_t revision, int32_t first, const CellWindow& window, std::span<const Plane> planes,
                     const GridGeometry& grid, int32_t tileWidth, int32_t tileHeight,
                     const std::function<void(const CellWindow& tile, std::span<const Plane> planes)>& read);

void forgetSharedTiles(uint64_t revision);

}  // namespace vexa
