// The images that a mosaic takes from a catalog: either a table with a field of rasters, or an object that hands out
// images by id. The table's record of an image is enough to place it; its file is opened when its pixels are read.
#pragma once

#include <vexa/mosaic.h>
#include <vexa/mosaic_raster.h>

#include "platform/mosaic/image_order.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/value_scale.h"

#include <string>
#include <vector>

namespace vexa {

struct CatalogItem {
    int64_t id = 0;
    SourceBands pixels;
    Ref<IGeometry> footprint;         // null: the catalog has none
    std::vector<int32_t> colorRoles;  // of its bands
    std::vector<ValueScale> scales;   // of its bands, too; empty if they show true values
};

class ImageCatalog {
public:
    Ref<ITable> table;
    Ref<IMosaicItems> items;  // replaces the table
    std::string whereClause;  // selects rows of the table
    ImageOrder order;
    bool clips = false;  // clips each image to its footprint; images without one aren't shown

    bool isGiven() const { return table || items; }
    // The images whose number of bands matches that of the first one. Raises E_FAIL when there is none.
    std::vector<CatalogItem> images() const;
    Ref<IRaster> raster(int64_t id) const;  // opens the image

private:
    std::vector<CatalogItem> rowsOfTable() const;
    std::vector<CatalogItem> itemsOfSource() const;
};

}  // namespace vexa
