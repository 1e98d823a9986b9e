/*
 * Registers an SQLite VFS that is a copy of the one for the disk except for how it opens files. A
 * file with a name goes on to the disk VFS, while one without gets the inMemory methods and keeps
 * its content in a growing heap buffer until SQLite closes it. SQLite owns the MemoryFile
 * structure itself; only the buffer is allocated here. The VFS isn't made the default, so a
 * database must be opened with the returned name to use it.
 */
#include "platform/tables/temporary_files.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>

namespace vexa {
namespace {

struct MemoryFile {
    sqlite3_file file;  // comes first, because SQLite passes a pointer to it
    uint8_t* bytes;
    int64_t size, room;
};
MemoryFile& contentOf(sqlite3_file* file) { return *reinterpret_cast<MemoryFile*>(file); }

int close(sqlite3_file* file) {
    std::free(contentOf(file).bytes);
    return SQLITE_OK;
}

int read(sqlite3_file* file, void* into, int count, sqlite3_int64 from) {
    const MemoryFile& content = contentOf(file);
    // A read that starts past the end gives a negative difference, which becomes 0. With a size of
    // 100, reading 50 bytes from 80 on gives 20 found and 30 missing.
    const auto found = static_cast<size_t>(std::clamp<int64_t>(content.size - from, 0, count)),
               missing = static_cast<size_t>(count) - found;
    if (found > 0) std::memcpy(into, content.bytes + from, found);
    std::memset(static_cast<uint8_t*>(into) + found, 0, missing);  // SQLite requires zeros after the end
    return missing == 0 ? SQLITE_OK : SQLITE_IOERR_SHORT_READ;
}

int write(sqlite3_file* file, const void* bytes, int count, sqlite3_int64 to) {
    MemoryFile& content = contentOf(file);
    const int64_t end = to + count;
    if (end > content.room) {
        const int64_t room = std::max(end, content.room + content.room / 2);
        void* const larger = std::realloc(content.bytes, static_cast<size_t>(room));
        // A failed realloc leaves the old block alone, so the content stays as it was.
        if (!larger) return SQLITE_IOERR_NOMEM;
        content.bytes = static_cast<uint8_t*>(larger);
        content.room = room;
    }
    // The bytes between the old end and `to` may be left from before a truncate, or were never
    // set.
    if (to > content.size) std::memset(content.bytes + content.size, 0, static_cast<size_t>(to - content.size));
    std::memcpy(content.bytes + to, bytes, static_cast<size_t>(count));
    content.size = std::max(content.size, end);
    return SQLITE_OK;
}

int truncate(sqlite3_file* file, sqlite3_int64 size) {
    contentOf(file).size = std::min<int64_t>(contentOf(file).size, size);
    return SQLITE_OK;
}

int tellSize(sqlite3_file* file, sqlite3_int64* size) {
    *size = contentOf(file).size;
    return SQLITE_OK;
}

int doNothing(sqlite3_file*, int) { return SQLITE_OK; }  // no other process can lock the file, nor need it on the disk

constexpr sqlite3_io_methods inMemory{
    .iVersion = 1,
    .xClose = close,
    .xRead = read,
    .xWrite = write,
    .xTruncate = truncate,
    .xSync = doNothing,
    .xFileSize = tellSize,
    .xLock = doNothing,
    .xUnlock = doNothing,
    .xCheckReservedLock = [](sqlite3_file*, int* isLocked) { return *isLocked = 0, SQLITE_OK; },
    .xFileControl = [](sqlite3_file*, int, void*) { return SQLITE_NOTFOUND; },
    .xSectorSize = [](sqlite3_file*) { return 0; },
    .xDeviceCharacteristics = [](sqlite3_file*) { return 0; },
};

sqlite3_vfs* onDisk() {
    static sqlite3_vfs* const found = sqlite3_vfs_find("unix");
    return found;
}

int open(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* openedFlags) {
    if (name) return onDisk()->xOpen(onDisk(), name, file, flags, openedFlags);
    // This also sets bytes, size and room to zero, which write and close rely on: realloc and free
    // accept null.
    contentOf(file) = {.file = {&inMemory}};  // only temporary files have no name
    if (openedFlags) *openedFlags = flags;
    return SQLITE_OK;
}

}  // namespace

const char* temporaryFilesInMemory() {
    if (!onDisk() || sqlite3_vfs_find(nullptr) != onDisk()) return nullptr;
    static sqlite3_vfs own = [] {
        sqlite3_vfs made = *onDisk();
        // SQLite allocates szOsFile bytes for a file before it calls open, so the space must do
        // for both kinds.
        made.szOsFile = std::max(made.szOsFile, static_cast<int>(sizeof(MemoryFile)));
        made.pNext = nullptr;
        made.zName = "vexa";
        made.xOpen = open;
        return made;
    }();
    // The 0 leaves the default VFS as it is. SQLite keeps the pointer, so `own` must be static.
    static const int result = sqlite3_vfs_register(&own, 0);
    return result == SQLITE_OK ? own.zName : nullptr;
}

}  // namespace vexa
