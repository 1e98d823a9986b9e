#include "platform/tables/database_locks.h"

#include <sqlite3.h>

#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <mutex>
#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace vexa {
namespace {

// The bytes that SQLite locks in each database: one for a writer that waits for readers (pending), one for the next
// writer (reserved), and a range for readers (shared).
constexpr off_t firstByte = 0x40000000, readersByte = firstByte + 2, readersBytes = 510;
enum Part { waiting = 1, reserved = 2, readers = 4 };

int partsIn(const struct flock& range) {
    if (range.l_len == 0) return waiting | reserved | readers;
    const off_t from = range.l_start - firstByte, to = from + range.l_len;
    return (from <= 0 && to > 0 ? waiting : 0) | (from <= 1 && to > 1 ? reserved : 0) | (to > 2 ? readers : 0);
}

// SQLite counts the locks of all connections in the process, and makes each system call through any one of its handles.
// SQLite closes no handle while a lock remains. Therefore all OFD locks of a file are held by the handle that took the
// first one.
struct Holder {
    int handle = -1;
    int parts = 0;
};
using File = std::pair<dev_t, ino_t>;

// Never destroyed: databases may be closed after the end of main.
std::mutex& holdersMutex = *new std::mutex;
auto& holders = *new std::map<File, Holder>;
bool sharesParentsLocks = false;  // set in forked children, which must not release the locks of their parent

struct flock readersLock(short type) {
    return {.l_type = type, .l_whence = SEEK_SET, .l_start = readersByte, .l_len = readersBytes, .l_pid = 0};
}

// Whether the process has locked databases before this module was set up.
bool hasLocks() {
    std::error_code none;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd", none)) {
        struct flock other = readersLock(F_WRLCK);
        if (::fcntl(std::atoi(entry.path().filename().c_str()), F_OFD_GETLK, &other) == 0 && other.l_type != F_UNLCK &&
            other.l_pid == ::getpid())
            return true;
    }
    return false;
}

// Detects locks that were taken before this module was set up. They belong to the process, and would conflict with OFD
// locks. SQLite changes the readers' lock only while it holds one. If no OFD lock is known then, there must be an old
// lock; `takeOver` replaces it without a gap.
bool isFromBefore(const struct flock& range, int parts) {
    return range.l_start == readersByte &&
           (range.l_type == F_WRLCK ? !(parts & readers) : range.l_type == F_RDLCK && parts == 0);
}
bool takeOver(int handle, int holder) {
    struct flock shared = readersLock(F_RDLCK);
    if (::fcntl(handle, F_SETLK, &shared) != 0 || ::fcntl(holder, F_OFD_SETLK, &shared) != 0) return false;
    shared.l_type = F_UNLCK;
    return ::fcntl(handle, F_SETLK, &shared) == 0;
}

void remember(const File& file, const Holder& holder) {
    const std::lock_guard turn(holdersMutex);
    if (holder.parts) holders[file] = holder;
    else holders.erase(file);
}

bool isWritable(int handle) { return (::fcntl(handle, F_GETFL) & O_ACCMODE) != O_RDONLY; }

int setLock(int handle, int command, struct flock& range) {
    const int ofdCommand = command == F_GETLK ? F_OFD_GETLK : command == F_SETLK ? F_OFD_SETLK : F_OFD_SETLKW;
    range.l_pid = 0;
    // The WAL index has only one handle in the process, so its locks need no common holder.
    if (range.l_len != 0 && range.l_start < firstByte) {
        struct flock found = range;
        const int result = ::fcntl(handle, ofdCommand, &found);
        // A lock that this process took before this module was set up is in nobody's way here.
        const bool isOwn = result == 0 && command == F_GETLK && found.l_type != F_UNLCK && found.l_pid == ::getpid();
        if (isOwn) return ::fcntl(handle, command, &range);
        range = found;
        return result;
    }

    struct stat facts;
    if (::fstat(handle, &facts) != 0) return -1;
    const File file{facts.st_dev, facts.st_ino};
    Holder holder;
    {
        const std::lock_guard turn(holdersMutex);
        if (const auto found = holders.find(file); found != holders.end()) holder = found->second;
    }
    if (holder.handle < 0) holder.handle = handle;
    if (command != F_GETLK && isFromBefore(range, holder.parts)) {
        if (!takeOver(handle, holder.handle)) return -1;
        holder.parts |= readers;
        remember(file, holder);
    }
    if (range.l_type == F_WRLCK && command != F_GETLK && !isWritable(holder.handle) && isWritable(handle)) {
        // Write locks need a writable handle. Takes the readers' lock with the new handle before the old one releases
        // it, so there is no gap.
        struct flock shared = readersLock(F_RDLCK);
        if (holder.parts & readers && ::fcntl(handle, F_OFD_SETLK, &shared) != 0) return -1;
        struct flock all = {.l_type = F_UNLCK, .l_whence = SEEK_SET};
        ::fcntl(holder.handle, F_OFD_SETLK, &all);
        holder.handle = handle;
        remember(file, holder);  // also if the lock below is refused
    }
    const int result = ::fcntl(holder.handle, ofdCommand, &range);
    if (result != 0 || command == F_GETLK) return result;
    if (range.l_type == F_UNLCK) holder.parts &= ~partsIn(range);
    else holder.parts |= partsIn(range);
    remember(file, holder);
    return result;
}

int control(int handle, int command, ...) {
    va_list more;
    va_start(more, command);
    void* const argument = va_arg(more, void*);
    va_end(more);
    if (sharesParentsLocks || (command != F_SETLK && command != F_SETLKW && command != F_GETLK))
        return ::fcntl(handle, command, argument);
    auto& range = *static_cast<struct flock*>(argument);
    // Also releases an old lock of the process, in case the database was locked before this module was set up.
    if (range.l_type == F_UNLCK && command != F_GETLK) ::fcntl(handle, command, argument);
    const int result = setLock(handle, command, range);
    return result != 0 && errno == EINVAL ? ::fcntl(handle, command, argument) : result;  // a system without OFD locks
}

}  // namespace

void keepDatabaseLocks() {
    static std::once_flag once;
    std::call_once(once, [] {
        sqlite3_vfs* const files = sqlite3_vfs_find("unix");
        if (!files || files->iVersion < 3 || !files->xSetSystemCall) return;
        static const bool hadLocks = hasLocks();
        ::pthread_atfork([] { holdersMutex.lock(); }, [] { holdersMutex.unlock(); },
                         [] {
                             sharesParentsLocks = sharesParentsLocks || hadLocks || !holders.empty();
                             holdersMutex.unlock();
                         });
        files->xSetSystemCall(files, "fcntl", reinterpret_cast<sqlite3_syscall_ptr>(&control));
    });
}

}  // namespace vexa
