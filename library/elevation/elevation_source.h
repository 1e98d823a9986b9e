// A window of a DEM, read and brought to heights above the ellipsoid: what a terrain is built of.
#pragma once

#include "elevation/terrain.h"

#include "platform/raster_core/pixel_source_object.h"

#include <stdexcept>

namespace vexa {

// The vertical system in which a DEM counts when it doesn't say: heights above the geoid EGM2008 where the coordinate
// systems' own data is installed, else above EGM96.
int32_t DefaultVerticalCoordinateSystemCode();

// Less than three quarters of the window have heights: coarser cells may do.
struct TooFewHeights : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The area in the turn of the earth that `extent` lies in: longitudes of a DEM may count from 0 to 360.
Box2 inTurnOf(const Box2& extent, int32_t reference, const Box2& area);

// Raises E_DEM_REFERENCE, E_DEM_EXTENT, TooFewHeights, and E_FAIL where the way to the ellipsoid isn't known. Around `area`
// as much again is read, in cells of this size or coarser ones: not finer than the DEM's own, and at most 4096 in a row.
// `cellSize` becomes the one that was taken, also when the window then turns out to be of no use.
ElevationSource FetchElevationSource(const SourceBands& dem, const Box2& area, double& cellSize);

}  // namespace vexa
