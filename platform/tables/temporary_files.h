// Keeps SQLite's temporary files in memory, such as the rollback data of nested transactions. `PRAGMA temp_store =
// MEMORY` does so, too, but after each statement it walks through all rollback data of the transaction around it. To
// change 40,000 rows then takes minutes.
#pragma once

namespace vexa {

// The name of an SQLite VFS that has temporary files in memory, and all others on the disk. Null when the host has
// chosen another VFS as the default, which is then used for all files.
const char* temporaryFilesInMemory();

}  // namespace vexa
