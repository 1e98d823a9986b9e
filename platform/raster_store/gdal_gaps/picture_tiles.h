// Keeps the pixels of pictures in GeoPackages and MBTiles files when a part of them is changed. Each of their tiles is a
// small picture with all bands.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_store/gdal.h"

#include <memory>
#include <vector>

namespace vexa {

// Makes GDAL write all bands of the tiles that a part overlaps. If only some of them were changed, it would take the tile
// for opaque, and drop its band of opacity.
class WholeTiles {
public:
    // Loads the tiles, and keeps them in GDAL's cache while the part is written. They must not be flushed while this
    // object lives. Does nothing for rasters that have no such tiles.
    WholeTiles(GDALDataset& dataset, const CellWindow& part, const GdalErrors& errors);

private:
    struct DropLock {
        void operator()(GDALRasterBlock* block) const { block->DropLock(); }
    };
    std::vector<std::unique_ptr<GDALRasterBlock, DropLock>> blocks_;
};

// True for a GeoPackage whose tiles are packed as JPEG or WebP. Looks at three tiles in the middle, since those at the
// border may be packed otherwise.
bool hasLossyTiles(GDALDataset& dataset);

}  // namespace vexa
