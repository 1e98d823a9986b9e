// Keeps the pixels of pictures in GeoPackages and MBTiles files when a part of them is changed. Each of their tiles is a
// small picture with all bands.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_store/gdal.h"

#include <memory>
#include <vector>

namespace vexa {

// True for a GeoPackage whose tiles are packed as JPEG or WebP. Looks at three tiles in the middle, since those at the
// border may be packed otherwise.
bool hasLossyTiles(GDALDataset& dataset);

}  // namespace vexa
