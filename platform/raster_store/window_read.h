// Reads pixels and their validity from the bands of a file.
#pragma once

#include "platform/raster_core/plane_view.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_source.h"

#include <optional>
#include <span>

namespace vexa {

// Reads the bands from `firstBand` on. The area lies inside of the raster, and each plane has the pixel type of its band.
// `usesCache`: blocks are best read one by one, as GDAL keeps them for the next windows.
void readWindow(GDALDataset& dataset, const RasterInfo& info, int32_t firstBand, const CellArea& area,
                std::span<const Plane> targets, Resampling resampling, bool usesCache, const GdalErrors& errors);

// For formats with a row in each block: the row after the last one before `end` that is in GDAL's cache. Empty if none is.
std::optional<int32_t> firstSkippedRow(GDALRasterBand& band, int32_t end);

}  // namespace vexa
