// SQLite's write-ahead log needs memory that all programs share, so it only works on one machine. Files on network drives
// do without one: their readers wait for writers, and each change takes longer.
#pragma once

#include <string>

namespace vexa {

// The name of the SQLite VFS for a file. null: SQLite's own.
const char* accessTo(const std::string& path);

}  // namespace vexa
