// The area of the earth for which a projection is valid. Most projections distort, tear or overlap far away from their
// centre, and points from there would land at arbitrary places.
#pragma once

#include "platform/geometry/spatial_reference.h"

namespace vexa {

struct Horizon {
    // The meridian at which the projection cuts the earth: the 360 degrees from here on are in one piece.
    double left = -180;
    Shape degrees;  // the valid area, in the geographic system and within these 360 degrees
};
// The horizon is computed once for each reference and cached. It is empty for references that aren't projected.
Horizon horizonOf(const SpatialReference& reference);
// Where a projection has its origin, in degrees: its central meridian and the latitude that it is made for.
Coord originOf(const SpatialReference& reference);
// The `left` of the projection's horizon, without computing the valid area.
double leftLongitudeOf(const SpatialReference& reference);

// The range of x that covers 360 degrees of longitude. Only geographic systems and projections on an upright cylinder,
// such as Mercator, have one.
std::optional<std::pair<double, double>> turnOf(const SpatialReference& reference);
// Whether a raster covers all 360 degrees, so that its last column is adjacent to its first.
bool wrapsAround(const SpatialReference& reference, double xMin, double xMax, double cellWidth);
// Whether a raster covers the whole equator in a projection on no such cylinder. Its last and first columns then meet
// at the equator, but aren't meridians.
bool isTornAround(const SpatialReference& reference, double xMin, double xMax, double cellWidth);

}  // namespace vexa
