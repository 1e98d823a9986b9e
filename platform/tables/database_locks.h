// Fixes a weakness of SQLite's file locks. They are POSIX locks, which belong to the process: when the process closes
// any handle of the file, the system releases all of them, and other programs could write at the same time. This module
// makes SQLite use locks that belong to an open file (OFD locks) instead. They still exclude programs with POSIX locks.
#pragma once

namespace vexa {

void keepDatabaseLocks();  // call before any database is opened, by this library or GDAL; later calls do nothing

}  // namespace vexa
