// dBASE files, the attribute tables that stand beside rasters and shapes. They are read whole into a table in memory;
// what is changed there goes into the file in place (dbf_changes.h).
//
// Field names have at most 10 characters there: longer ones are cut and kept apart by a number. A new file's texts
// are UTF-8 (a .cpg file says so); one that is there keeps its code page as long as that has all the letters.
#pragma once

#include "platform/tables/table.h"

namespace vexa {

inline constexpr size_t longestDbfName = 10;

void writeDbf(const std::string& path, const Table& table);  // a new file, or a new one in the place of another
// Its database's `keep` writes into the file what has changed, and calls `then` with the table; with null when the table
// was dropped, and the file with it. The file's names are short: who has just made it may go on with those that `fields`
// have. `asked` may complete the table before it answers or changes, and by `renew` it sees what others have written there since.
// It keeps itself what it wants to have in the file; false when it couldn't: that goes there with the next change.
Table openDbf(const std::string& path, std::function<void(const Table*)> then = {}, std::span<const Field> fields = {},
              std::function<bool(Table table, const std::function<void()>& renew)> asked = {});
void checkDbf(const std::string& path);  // raises for what is no dBASE table; only its head is read
void removeDbf(const std::string& path);

}  // namespace vexa
