// SQLite locks a file for its whole process, and the system takes such locks away as soon as the process closes any handle
// of that file: whoever only looks at a database that is open here would let other programs write into the middle of what
// we write. With this the locks belong to SQLite's own handles, and last until it gives them back. Programs with the usual
// locks see them as before.
#pragma once

namespace vexa {

void keepDatabaseLocks();  // before the first database is opened, by us or by GDAL; later calls do nothing

}  // namespace vexa
