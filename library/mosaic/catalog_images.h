// The images that a mosaic takes from a catalog: a table with a field of rasters, or an object that hands them out by their
// ids. What the table knows of an image is enough to place it; its file is opened when its pixels are read.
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
    std::vector<ValueScale> scales;   // likewise
    int64_t twin = 0;                 // which is shown in place of an image that is gone
};

class ImageCatalog {
public:
    Ref<ITable> table;
    Ref<IMosaicItems> items;  // in place of a table
    std::string where;        // which rows of the table count
    ImageOrder order;
    bool clips = false;  // each image to its footprint; those without any aren't shown

    bool isGiven() const { return table || items; }
    // Those whose bands go with the first one's. Raises E_FAIL when there is none.
    std::vector<CatalogItem> images() const;
    Ref<IRaster> raster(int64_t id) const;  // opens it

private:
    std::vector<CatalogItem> rowsOfTable() const;
    std::vector<CatalogItem> itemsOfSource() const;
};

}  // namespace vexa
