// A database goes with all that SQLite keeps beside it: whoever made a new one in its place would find the rows of the old in it.
#pragma once

#include "platform/core/file.h"

#include <string>

namespace vexa {

inline void removeDatabase(const std::string& path) {
    for (const char* log : {"-wal", "-shm", "-journal", ""}) removeFile(path + log);
}

}  // namespace vexa
