// Lets only one adjustment at a time write into a database, and only one search for tie points: a second one would undo
// or double the work of the first.
#pragma once

#include "platform/core/file.h"
#include "platform/tables/objects.h"

namespace vexa {

// The turn lasts as long as the result. Raises E_FAIL at once while another process has it. Databases in memory need
// none.
inline std::optional<FileLock> turnFor(const Table& table, const char* work = "adjustment",
                                       const char* ending = ".adjusting") {
    const std::string path = table.database().path();
    if (!fileExists(path)) return std::nullopt;
    FileLock turn(path + ending, FileLock::claimed);
    if (!turn) fail(E_FAIL, std::string("Another ") + work + " of " + path + " is running.");
    return turn;
}

// The turn to add points to a table, whose ids continue from those that are there.
inline std::optional<FileLock> turnToAddPoints(ITable* tiePoints) {
    return turnFor(tableBehind(tiePoints), "search for tie points", ".matching");
}

}  // namespace vexa
