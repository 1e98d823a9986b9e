// Shapefiles, read and written by GDAL: read whole into a table in memory; its database's `keep` brings the rows that have
// changed into the files. Row n is the record n - 1. Fields are those of dBASE files (dbf.h).
#pragma once

#include "platform/tables/table.h"

namespace vexa {

void createShapefile(const std::string& path, const TableSchema& schema);  // path: that of the .shp file
Table openShapefile(const std::string& path);
void removeShapefile(const std::string& path);  // with all that stands beside it

}  // namespace vexa
