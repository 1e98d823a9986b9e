// dBASE files, which hold the attributes of rasters and shapefiles. A file is read into a table in memory; changes of
// the table are written to the file in place (dbf_changes.h).
//
// Field names have at most 10 characters in the file: longer ones are cut, and a number keeps them unique. New files
// are in UTF-8, with a .cpg file that says so. Existing files keep their code page unless a text has characters that it
// lacks.
#pragma once

#include "platform/tables/table.h"

namespace vexa {

inline constexpr size_t longestDbfName = 10;

void writeDbf(const std::string& path, const Table& table);  // replaces an existing file
// Opens a file as a table in memory, whose database's `keep` writes changes to the file. `afterSave` is called after each
// write with the table, or with null when the table was dropped and the file removed. `fields` gives the long names of
// fields to a caller who has just created the file. `beforeUse` may add to the table before each query or change; its
// parameter `renew` reads changes by others. `beforeUse` must write its additions to the file itself, and answers false
// when it couldn't: the next `keep` then writes all rows.
Table openDbf(const std::string& path, std::function<void(const Table*)> afterSave = {},
              std::span<const Field> fields = {},
              std::function<bool(Table table, const std::function<void()>& renew)> beforeUse = {});
void checkDbf(const std::string& path);  // raises when the file is no dBASE table; reads only the header
void removeDbf(const std::string& path);

}  // namespace vexa
