// An image of a catalog as a dataset: GeometricFunction over the image's own, so that it can be put into another place
// without any change of its files. What was changed of that is kept in the catalog's row.
#pragma once

#include <vexa/dataset.h>
#include <vexa/raster_dataset.h>

#include "platform/mosaic/item_place.h"

namespace vexa {

Ref<IRasterDataset> newItemDataset(ItemRecord record, ItemPlace place);
bool keepsOwnStatistics(IRasterDataset* item);               // see ItemRecord
Ref<IName> newItemName(ItemRecord record, ItemPlace place);  // opens the same

}  // namespace vexa
