// Images that lie so far from the others that a raster of all would have too many cells. A wrong georeference may put an
// image half a world away, and then nobody could open the catalog.
#pragma once

#include "platform/mosaic/mosaic_store.h"

namespace vexa {

// Returns the rows of those whose raster with the others couldn't have the finest cells. Only rows from `firstRow` on count as far, because
// the others have to stay. An image inside a much larger one isn't far: the map of a town may lie on that of the world.
//
// Some catalogs can be opened nevertheless: images at both sides of the date line are put side by side, for example, and
// catalogs whose first image is coarse have cells like it.
std::vector<int64_t> findFarImages(const MosaicStore& store, int64_t firstRow = 0);

}  // namespace vexa
