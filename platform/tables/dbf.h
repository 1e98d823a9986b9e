// dBASE files, the attribute tables that stand beside rasters. They are read whole into a table in memory and written
// whole, beside the old file first: they are small, and the format can't be changed in place without danger.
//
// Field names have at most 10 characters there: longer ones are cut and kept apart by a number. A new file's texts
// are UTF-8 (a .cpg file says so); one that is there keeps its code page as long as that has all the letters.
#pragma once

#include "platform/tables/table.h"

namespace vexa {

inline constexpr size_t longestDbfName = 10;

Table readDbf(const std::string& path);  // the table is called like the file
void writeDbf(const std::string& path, const Table& table);
Table openDbf(const std::string& path);  // what changes in it is written back by its database's `keep`
void removeDbf(const std::string& path);

}  // namespace vexa
