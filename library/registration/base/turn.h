// One adjustment at a time writes into a database, and one search for tie points: two would undo or double each other's work.
#pragma once

#include "platform/core/file.h"
#include "platform/tables/objects.h"

namespace vexa {

// Until it ends. Raises E_FAIL at once while another has it; what lies in memory belongs to one alone.
inline std::optional<FileLock> turnFor(const Table& table, const char* work = "adjustment",
                                       const char* ending = ".adjusting") {
    const std::string path = table.database().path();
    if (!fileExists(path)) return std::nullopt;
    FileLock turn(path + ending, FileLock::claimed);
    if (!turn) fail(E_FAIL, std::string("Another ") + work + " of " + path + " is running.");
    return turn;
}

// Whoever adds points to a table numbers them after those that are there.
inline std::optional<FileLock> turnToAddPoints(ITable* tiePoints) {
    return turnFor(tableBehind(tiePoints), "search for tie points", ".matching");
}

}  // namespace vexa
