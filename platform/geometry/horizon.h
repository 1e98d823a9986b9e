// How far a projection reaches: most of them bend, tear or double somewhere on the other side of the earth, and what is
// projected from there lands anywhere.
#pragma once

#include "platform/geometry/spatial_reference.h"

namespace vexa {

struct Horizon {
    double left = -180;  // where the turn of longitudes begins that the projection doesn't tear
    Shape degrees;       // what it reaches, in its geographic system and that turn
};
// Worked out once for each reference and kept. Empty for what isn't projected.
Horizon horizonOf(const SpatialReference& reference);
// That of a projection, where nothing else of its horizon is asked for.
double leftLongitudeOf(const SpatialReference& reference);

// The range of x that makes one turn around the earth; only geographic systems and projections on an upright cylinder
// have one.
std::optional<std::pair<double, double>> turnOf(const SpatialReference& reference);
// Whether a raster goes all the way round, so that its last column is a neighbour of its first.
bool wrapsAround(const SpatialReference& reference, double xMin, double xMax, double cellWidth);
// The same of a projection on no such cylinder: the raster has the whole equator, but its columns are no meridians.
bool isTornAround(const SpatialReference& reference, double xMin, double xMax, double cellWidth);

}  // namespace vexa
