// An image of a catalog as a dataset: a GeometricFunction over the image's own dataset, so that the image can be
// georeferenced anew without a change of its files. Changes are kept in the row of the catalog.
#pragma once

#include <vexa/dataset.h>
#include <vexa/raster_dataset.h>

#include "platform/mosaic/item_place.h"

namespace vexa {

Ref<IRasterDataset> newItemDataset(ItemRecord record, ItemPlace place);
bool keepsOwnStatistics(IRasterDataset* item);               // see ItemRecord
Ref<IName> newItemName(ItemRecord record, ItemPlace place);  // opens the same dataset

}  // namespace vexa
