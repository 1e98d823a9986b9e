// Shapefiles, read and written by GDAL: read whole into a table in memory; its database's `keep` brings the rows that have
// changed into the files. Row n is the record n - 1. Fields are those of dBASE files (dbf.h).
#pragma once

#include "platform/tables/table.h"

namespace vexa {

void createShapefile(const std::string& path, const TableSchema& schema);  // path: that of the .shp file
// The file's names are short: who has just made it may go on with those that `fields` have.
Table openShapefile(const std::string& path, std::span<const Field> fields = {});
void checkShapefile(const std::string& path);   // raises for what is none; only its head is read
void removeShapefile(const std::string& path);  // with all that stands beside it

}  // namespace vexa
