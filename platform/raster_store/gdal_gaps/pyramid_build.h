// Pyramids in a file beside a raster, with its holes. For a mask that lies inside of the raster's own file GDAL builds no
// levels, and every hole would be valid in the others.
#pragma once

#include "platform/raster_store/gdal.h"

#include <string>
#include <vector>

namespace vexa {

// `how`: a method of GDAL's; `factors`: 2, 4, 8 ... What there was goes.
void buildLevels(const std::string& path, const char* how, std::vector<int> factors);
// Into the raster's own file, which is open for writing.
CPLErr buildLevelsInside(GDALDataset& raster, const char* how, std::vector<int> factors);

}  // namespace vexa
