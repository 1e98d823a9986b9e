// What was computed from the pixels of a raster and is kept with it: statistics, histograms and pyramids. It goes before
// the first pixel changes, so that a killed writer leaves nothing that tells of older ones.
#pragma once

#include "platform/raster_store/gdal.h"

namespace vexa {

// True when there was anything.
bool dropDerivedCompanions(const std::string& path);  // in the files beside the raster
bool dropDerivedUnopened(const std::string& path);    // and what has to go before its own file is opened for changes
bool dropDerivedData(GDALDataset& dataset);           // in its own file, which is open for changes
bool hasDerivedData(GDALDataset& dataset);

}  // namespace vexa
