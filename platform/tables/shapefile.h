// Shapefiles, read and written by GDAL. A file is read into a table in memory, whose database's `keep` writes changed
// rows to the files. Row n is record n - 1. Fields have the limits of dBASE files (dbf.h).
#pragma once

#include "platform/tables/table.h"

namespace vexa {

void createShapefile(const std::string& path, const TableSchema& schema);  // `path` is that of the .shp file
// The file has short field names; `fields` gives the long ones to a caller who has just created the file.
Table openShapefile(const std::string& path, std::span<const Field> fields = {});
void checkShapefile(const std::string& path);   // raises when the file is no shapefile; reads only the header
void removeShapefile(const std::string& path);  // with all files that belong to it

}  // namespace vexa
