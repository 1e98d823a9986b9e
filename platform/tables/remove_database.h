// Removes a database with its journal files. If these stayed, SQLite would apply them to a new database of the same
// name, and old rows would reappear.
#pragma once

#include "platform/core/file.h"

#include <string>

namespace vexa {

inline void removeDatabase(const std::string& path) {
    for (const char* log : {"-wal", "-shm", "-journal", ""}) removeFile(path + log);
}

}  // namespace vexa
