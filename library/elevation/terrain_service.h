// Provides terrains for DEMs. Building one is expensive, so terrains are cached and shared by all requests for parts of
// the same area.
#pragma once

#include "elevation/terrain.h"

#include "platform/raster_core/pixel_source_object.h"

#include <vexa/raster.h>

namespace vexa {

// The terrain of an area, in the DEM's coordinates. A new terrain is larger on each side by `margin`, a share of the
// area's size, so that it serves moving cameras for a while. Raises E_DEM_REFERENCE, E_DEM_EXTENT, and errors from
// reading the DEM.
std::shared_ptr<const TerrainHelper> GetTerrainHelper(IRaster* dem, const Box2& area, double margin = 0.5);
// Does the same for callers that have the DEM's pixels already. Terrains are shared between requests with the same
// `dem`.
std::shared_ptr<const TerrainHelper> GetTerrainHelper(const SourceBands& pixels, const DemIdentity& dem,
                                                      const Box2& area, double margin = 0.5);

// Whether the terrain covers the area of this DEM, and isn't so much larger that its cells are coarser than necessary.
bool Matches(const TerrainHelper& terrain, IRaster* dem, const Box2& area);

}  // namespace vexa
