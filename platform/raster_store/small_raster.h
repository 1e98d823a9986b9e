// Rasters that are written by the thousand and held in memory as a whole, such as chips for a training. They appear whole,
// and cost as little as their bytes: nothing waits for the disk, and no folder is searched. For all others: RasterWriter.
#pragma once

#include "platform/raster_store/raster_writer.h"

namespace vexa {

// A raster of this name is replaced. Pixels that are invalid stay so in a TIFF alone, which gets a mask unless a NoData
// value tells of them.
void writeSmallRaster(const std::string& path, const RasterFormat& format, const NewRaster& shape,
                      std::span<const Plane> planes);
void writeSmallFile(const std::string& path, std::string_view content);  // what else is made with each of them

}  // namespace vexa
