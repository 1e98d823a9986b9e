// Where an image lies in the map of a catalog, by its georeference or by the camera that took it.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/mosaic/item_record.h"

namespace vexa {

struct Footprint {
    Shape shape;
    double finestCell = 0, coarsestCell = 0;  // sizes of the cells in its file and in the last of its pyramids
    bool isReferenceAssumed = false;          // the image has none, and is taken to lie in the catalog's
};

// Raises E_FAIL when the image has no place in the catalog's reference, and says what a photo lacks.
Footprint footprintOf(const ItemRecord& image, const SpatialReference& catalog);

}  // namespace vexa
