// Lengths on the ground, whatever map a mosaic dataset has: some count in degrees, and those of the web stretch all that they show,
// by a half in the middle of Europe. Who measures along the axes of a map asks for its units at the place, and who turns cameras or
// fits them to places brings them into a map that measures as the ground does:
//
//     const Coord unit = groundUnits(map, place);
//     const double off = std::hypot((b.x - a.x) * unit.x, (b.y - a.y) * unit.y);
//
// Surveyors' maps stretch, too, by less than a hundredth; that counts as nothing, and their units stay as they are.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/geometry/spatial_reference.h"

#include <initializer_list>

namespace vexa {

// How long a unit along each axis is there: in the map's own unit of length, or in metres where it counts in degrees.
Coord groundUnits(const SpatialReference& map, Coord place);

// How many metres a unit of height is: heights without a system of their own count as the map does.
double metresPerHeight(const SpatialReference& map);

// Longitudes go round, and so do some maps, as those of the web: how far east `x` must go to lie beside `near`. 0 in all others.
double turnsTo(double near, double x, const SpatialReference& map);

// The first of these that measures as the ground does around a place, or else the UTM zone there, with the heights of the
// first: these stay as they are, so that a map in feet is none for cameras that count heights in metres. The place is one in the
// last of them; where that can't be told, the first is as good as any.
SpatialReference measuringMap(std::initializer_list<SpatialReference> maps, Coord place);

}  // namespace vexa
