// Reads a part of a DEM and converts it to ellipsoidal heights, from which a terrain is built.
#pragma once

#include "elevation/terrain.h"

#include "platform/raster_core/pixel_source_object.h"

#include <stdexcept>

namespace vexa {

// The vertical reference of DEMs that don't name one: the geoid EGM2008 if the additional coordinate system data are
// installed, otherwise EGM96.
int32_t DefaultVerticalCoordinateSystemCode();

// Less than three quarters of the cells have a height. Coarser cells may still work.
struct TooFewHeights : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Shifts the area by full circles to the longitudes of `extent`, as a DEM may count them from 0 to 360.
Box2 inTurnOf(const Box2& extent, int32_t reference, const Box2& area);

// Reads `area` with a margin on each side, as a share of its size. The cells have the requested size, but aren't finer
// than the DEM's, and at most 4096 in a row or column cover the area. `cellSize` returns the size that was used, even if
// the function throws. Raises E_DEM_REFERENCE, E_DEM_EXTENT, TooFewHeights, or E_FAIL if there is no transformation to
// ellipsoidal heights.
ElevationSource FetchElevationSource(const SourceBands& dem, const Box2& area, double& cellSize, double margin = 0.5);

}  // namespace vexa
