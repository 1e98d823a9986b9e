// dBASE files, the attribute tables that stand beside rasters. They are read whole into a table in memory and written whole,
// beside the old file first: they are small, and the format can't be changed in place without danger.
//
// Field names have at most 10 characters there: longer ones are cut and kept apart by a number. Texts are UTF-8 (a .cpg file
// says so); other code pages are read by their mark or their .cpg file.
#pragma once

#include "platform/tables/table.h"

namespace vexa {

Table readDbf(const std::string& path);  // the table is called like the file
void writeDbf(const std::string& path, const Table& table);

}  // namespace vexa
