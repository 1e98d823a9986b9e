#include "platform/tables/file_access.h"

#include "platform/core/network_drive.h"

#include <sqlite3.h>

namespace vexa {
namespace {

int openWithoutLog(sqlite3_vfs* access, const char* name, sqlite3_file* file, int flags, int* result) {
    auto* const usual = static_cast<sqlite3_vfs*>(access->pAppData);
    const int answer = usual->xOpen(usual, name, file, flags, result);
    if (answer != SQLITE_OK || file->pMethods->iVersion < 2 || !file->pMethods->xShmMap) return answer;
    // The first version of these methods had no shared memory. Without it, SQLite uses a log only while it has the file
    // for itself.
    static const sqlite3_io_methods methods = [&] {
        sqlite3_io_methods first = *file->pMethods;
        first.iVersion = 1;
        return first;
    }();
    file->pMethods = &methods;
    return answer;
}

}  // namespace

const char* accessTo(const std::string& path) {
    if (!isOnNetworkDrive(path)) return nullptr;
    static sqlite3_vfs access = *sqlite3_vfs_find("unix");
    static const int result = [] {
        access.pAppData = sqlite3_vfs_find("unix");
        access.zName = "vexa-without-log";
        access.pNext = nullptr;
        access.xOpen = &openWithoutLog;
        return sqlite3_vfs_register(&access, 0);
    }();
    return result == SQLITE_OK ? access.zName : nullptr;
}

}  // namespace vexa
