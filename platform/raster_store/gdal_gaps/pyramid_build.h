// Builds pyramids with masks in a file beside a raster. GDAL builds none for a mask inside of the raster's own file, so
// all NoData pixels would be valid in the pyramids.
#pragma once

#include "platform/raster_store/gdal.h"

#include <string>
#include <vector>

namespace vexa {

// `how` is a method of GDAL; `factors` are 2, 4, 8 ... Existing pyramids are replaced.
void buildLevels(const std::string& path, const char* how, std::vector<int> factors);
// Builds them inside of the raster's own file, which is open for writing.
CPLErr buildLevelsInside(GDALDataset& raster, const char* how, std::vector<int> factors);

}  // namespace vexa
