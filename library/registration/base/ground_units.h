// Lengths on the ground, whatever map a mosaic dataset has. Some maps count in degrees, and Web Mercator stretches
// lengths by a half in the middle of Europe. To measure along the axes of a map, multiply by its units at the place. To
// orient cameras or fit them to places, use a map that is true to scale there (`measuringMap`).
//
//     const Coord unit = groundUnits(map, place);
//     const double off = std::hypot((b.x - a.x) * unit.x, (b.y - a.y) * unit.y);
//
// Surveyors' maps change lengths by less than a hundredth. That counts as nothing, and their units stay as they are.
#pragma once

#include "platform/geometry/heights.h"
#include "platform/geometry/shape.h"
#include "platform/geometry/spatial_reference.h"

#include <initializer_list>

namespace vexa {

// The length of a unit along each axis at a place: in the map's own unit of length, or in metres for maps in degrees.
Coord groundUnits(const SpatialReference& map, Coord place);

// How far east `x` must move, by full turns of the earth, to lie beside `near`. 0 in maps that don't go around the
// earth.
double turnsTo(double near, double x, const SpatialReference& map);

// The first of these maps that is true to scale around a place, or else the UTM zone there. Maps in another unit than
// the heights of the first map are passed over, since cameras need one unit in all directions. `place` is in the last
// of the maps. When it isn't known, the scale isn't tested.
SpatialReference measuringMap(std::initializer_list<SpatialReference> maps, Coord place);

}  // namespace vexa
