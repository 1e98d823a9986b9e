// Data that is computed from the pixels of a raster and stored with it: statistics, histograms, pyramids, and the
// counts of values in attribute tables. It is deleted before the first pixel changes, so that even a killed writer
// leaves no outdated data. Attribute tables are kept for their other columns, with all counts set to 0.
#pragma once

#include "platform/raster_store/gdal.h"

#include <string_view>

namespace vexa {

// The functions return true if they deleted anything.
bool dropDerivedCompanions(const std::string& path);  // in the files beside the raster
// Deletes the files beside the raster, and what must go before its own file is opened for changes.
bool dropDerivedUnopened(const std::string& path);
bool dropDerivedData(GDALDataset& dataset);  // in the raster's own file, which is open for changes
bool hasDerivedData(GDALDataset& dataset);

// Pyramids lie in the raster or in NAME.ovr, but metadata can name any other file (OVERVIEW_FILE). GDAL would delete or
// overwrite that file, and all files that it names. So such metadata is removed first.
bool namesOtherPyramids(GDALDataset& dataset);
CPLErr forgetOtherPyramids(GDALDataset& dataset);  // call it before anything asks the dataset for its pyramid levels
CPLErr dropOwnPyramids(GDALDataset& dataset);      // pyramids in other files aren't deleted, only forgotten

class Table;
bool isCountColumn(std::string_view column);  // whether a column of an attribute table holds counts, by its name
bool dropCounts(Table& table);

}  // namespace vexa
