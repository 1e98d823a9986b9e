// An image of a catalog as a dataset: a GeometricFunction over the image's own dataset, so that the image can be
// georeferenced anew without a change of its files. Changes are kept in the row of the catalog.
#pragma once

#include <vexa/dataset.h>
#include <vexa/raster_dataset.h>

#include "platform/mosaic/item_place.h"

namespace vexa {

Ref<IRasterDataset> newItemDataset(ItemRecord record, ItemPlace place);
bool keepsOwnStatistics(IRasterDataset* item);  // see ItemRecord
// What the catalog knows of the item's image, if that can't be opened now. The item then shows no file.
std::optional<RasterInfo> closedImageOf(IUnknown* item);
Ref<IName> newItemName(ItemRecord record, ItemPlace place);  // opens the same dataset

}  // namespace vexa
