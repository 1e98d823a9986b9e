// Tiles that were cut from a scan without georeference. Programs store the column and row in the scan as the place of
// the tile. The first tile lies at 0, 0, which in GDAL is the same as no georeference: only its neighbours show where
// it belongs.
#pragma once

#include <vexa/ref.h>
#include <vexa/xform.h>

#include "platform/mosaic/item_record.h"

#include <set>

namespace vexa {

class ScanTiles {
public:
    void add(const RasterInfo& image);  // ignores images that are no such tiles
    // Tells whether an image is the first tile of a scan: another tile begins where this image ends.
    bool beginWith(const ItemRecord& image) const;

private:
    std::set<std::pair<double, double>> corners_;
};

Ref<IGeodataXform> placeOfFirstTile();  // leads from the tile's pixels to the map of the other tiles

}  // namespace vexa
