// Terrains are dear to make: those that were made stay for a while, and serve whoever asks for a part of the same ground.
#pragma once

#include "elevation/terrain.h"

#include "platform/raster_core/pixel_source_object.h"

#include <vexa/raster.h>

namespace vexa {

// The ground around an area of a DEM, in the DEM's coordinates. Raises E_DEM_REFERENCE, E_DEM_EXTENT and whatever
// reading the DEM raises.
std::shared_ptr<const TerrainHelper> GetTerrainHelper(IRaster* dem, const Box2& area);
// For those who have its pixels; the identity is what others will know the DEM by.
std::shared_ptr<const TerrainHelper> GetTerrainHelper(const SourceBands& pixels, const DemIdentity& dem,
                                                      const Box2& area);

// Whether a terrain serves that area of that DEM, and isn't much larger and therefore coarser.
bool Matches(const TerrainHelper& terrain, IRaster* dem, const Box2& area);

}  // namespace vexa
