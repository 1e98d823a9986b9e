// Lets a surface of adjusted points go on beyond the outermost of them, up to the edges of the images. Maps of photos that
// are drawn over it end there, too, and not where the points end.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/geometry/spatial_reference.h"
#include "registration/base/catalog_images.h"

namespace vexa {

// The extent of the points, grown as far as the images show ground around them, but by half its width at most: oblique
// photos may show ground up to the horizon. The lower it is, the more of it they show: `lowest` is its least height, in
// the unit of the images' sensors.
Box2 extentWithImages(const Box2& extent, const SpatialReference& map, const CatalogImages& images, double lowest);

// Where such a surface has heights: between the points, and where images show ground, however low it lies. Around their
// footprints, half their size is left, as these may be rough. Elsewhere, invented heights would serve no image, and hide those
// of other surfaces. Images that lie in the map without heights, such as a map below the photos, don't count.
Shape areaWithImages(const Shape& points, const SpatialReference& map, const CatalogImages& images, double lowest);

// Adds points along the edge of the area, with the mean height of those next to them. It wouldn't do to continue the
// surface from its own edge: where that is almost straight, only its ends are outermost points, and they may lie far
// below all others.
void addPointsAround(Shape& points, const Box2& area, const SpatialReference& map);

}  // namespace vexa
