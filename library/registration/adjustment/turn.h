// One adjustment at a time writes into a database: two would undo each other's work.
#pragma once

#include "platform/core/file.h"
#include "platform/tables/table.h"

namespace vexa {

// Until it ends. Raises E_FAIL at once while another has it; what lies in memory belongs to one alone.
inline std::optional<FileLock> turnFor(const Table& table) {
    const std::string path = table.database().path();
    if (!fileExists(path)) return std::nullopt;
    FileLock turn(path + ".adjusting", FileLock::claimed);
    if (!turn) fail(E_FAIL, "Another adjustment of " + path + " is running.");
    return turn;
}

}  // namespace vexa
