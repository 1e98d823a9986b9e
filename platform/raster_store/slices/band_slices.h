// Files whose bands are slices of a variable, such as netCDF: finds the place of each band along time, depth and other
// dimensions.
#pragma once

#include "platform/raster_store/raster_source.h"
#include "platform/raster_store/slices/slices.h"

#include <optional>

namespace vexa {

// Returns a slice for each band; empty if the bands are no slices.
std::optional<Slices> slicesOfBands(const RasterSource& file);

// Tells whether GDAL can write the dimensions in the metadata to a netCDF file. It fails on 64-bit integers, which the
// classic format doesn't have, and on dimensions without places of their own.
bool areDimensionsWritable(GDALDataset& dataset);
void makeDimensionsWritable(GDALDataset& dataset);

}  // namespace vexa
