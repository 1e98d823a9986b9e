// Provides terrains for DEMs. Building one is expensive, so terrains are cached and shared by all requests for parts of
// the same area.
#pragma once

#include "elevation/terrain.h"

#include "platform/raster_core/pixel_source_object.h"

#include <vexa/raster.h>

namespace vexa {

// The terrain around an area, in the DEM's coordinates. Raises E_DEM_REFERENCE, E_DEM_EXTENT, and errors from reading
// the DEM.
std::shared_ptr<const TerrainHelper> GetTerrainHelper(IRaster* dem, const Box2& area);
// Does the same for callers that have the DEM's pixels already. Terrains are shared between requests with the same
// `dem`.
std::shared_ptr<const TerrainHelper> GetTerrainHelper(const SourceBands& pixels, const DemIdentity& dem,
                                                      const Box2& area);

// Whether the terrain covers the area of this DEM, and isn't so much larger that its cells are coarser than necessary.
bool Matches(const TerrainHelper& terrain, IRaster* dem, const Box2& area);

}  // namespace vexa
