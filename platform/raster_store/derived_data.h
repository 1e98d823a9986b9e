// What was computed from the pixels of a raster and is kept with it: statistics, histograms and pyramids, and how often
// each value of an attribute table occurs. It goes before the first pixel changes, so that a killed writer leaves nothing
// that tells of older ones. Tables stay, for what else they say: they count 0 for each value until somebody counts anew.
#pragma once

#include "platform/raster_store/gdal.h"

#include <string_view>

namespace vexa {

// True when there was anything.
bool dropDerivedCompanions(const std::string& path);  // in the files beside the raster
bool dropDerivedUnopened(const std::string& path);    // and what has to go before its own file is opened for changes
bool dropDerivedData(GDALDataset& dataset);           // in its own file, which is open for changes
bool hasDerivedData(GDALDataset& dataset);

// A raster's pyramids lie in it or in NAME.ovr; it can also say that they lie in any other file. GDAL removes or fills whatever it
// takes for them, with all files that this names: where such words are, they are forgotten first.
bool namesOtherPyramids(GDALDataset& dataset);
CPLErr forgetOtherPyramids(GDALDataset& dataset);  // before anybody has asked it for levels
CPLErr dropOwnPyramids(GDALDataset& dataset);      // those of others are forgotten

class Table;
bool tellsCounts(std::string_view column);  // of an attribute table, by its name
bool dropCounts(Table& table);

}  // namespace vexa
