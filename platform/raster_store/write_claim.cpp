/*
 * Locks a raster through one of two bytes, one for claims and one for turns, so that the holder of
 * a turn can still claim the same file. Both constructors open the file, lock it, and then check
 * that the path still leads to it, or else start again. Claims retry for a limited time, whereas
 * turns block. Readers only test the claim byte, with the same retry loop.
 */
#include "platform/raster_store/write_claim.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/shared_folder.h"
#include "platform/raster_store/block_store.h"

#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace vexa {
namespace {

constexpr auto patience = std::chrono::seconds(5);

// Locked bytes far behind the end of any file, since file formats lock bytes of their own. These are open file
// description locks, which also exclude other writers in the same process.
constexpr off_t claimByte = 0x7661'0000'0000'0000, turnByte = claimByte + 1;

bool isPlainFile(const std::string& path) {
    struct stat facts;
    return !isWholeName(path) && ::stat(path.c_str(), &facts) == 0 && S_ISREG(facts.st_mode);
}

// Compares device and inode. A file that was renamed over the path has another inode, and a lock
// on the old one would keep nobody out of the new one.
bool isStillAt(const std::string& path, int handle) {
    struct stat held, there;
    return ::fstat(handle, &held) == 0 && ::stat(path.c_str(), &there) == 0 && held.st_dev == there.st_dev &&
           held.st_ino == there.st_ino;
}

// Calls `free` repeatedly until it returns true.
template<class Ask> void await(const std::string& path, Ask free) {
    const auto end = std::chrono::steady_clock::now() + patienceForWriters(patience);
    // Pauses grow from 200 to 400, 800, 1600 and then 2000 microseconds. `free` is asked before
    // the time is checked, so it gets at least one try.
    for (auto pause = std::chrono::microseconds(200); !free();
         pause = std::min(pause * 2, std::chrono::microseconds(2000))) {
        if (std::chrono::steady_clock::now() > end)
            fail(STG_E_ACCESSDENIED, path + " is being written by somebody else.");
        if (sharesWithMachines() && RasterStatusHelper().IsCancelled()) fail(E_CANCELLED);
        std::this_thread::sleep_for(pause);
    }
}

}  // namespace

WriteClaim::WriteClaim(const std::string& path) {
    if (!isPlainFile(path)) return;
    await(path, [&] {
        if (!file_) file_ = HeldFile(::open(path.c_str(), O_RDWR | O_CLOEXEC));
        if (!file_) failWithErrno(path, "can't be written");
        // If another holder has the byte, the handle stays open for the next try. Where locks
        // aren't supported, the claim goes on without one.
        if (!file_.lockByte(claimByte, F_WRLCK, false)) {
            if (errno == EAGAIN || errno == EACCES) return false;
            if (!knowsNoLocks(errno)) failWithErrno(path, "can't be claimed");
        }
        // Has to follow the locking, as the file could be replaced between a check and the lock.
        if (isStillAt(path, file_.get())) return true;
        file_ = {};  // the file was replaced
        return false;
    });
}

WriteTurn::WriteTurn(const std::string& path) {
    const bool isFolder = BlockStore::isOne(path);
    if (!isFolder && !isPlainFile(path)) return;
    const std::string file = isFolder ? BlockStore::lockOf(path) : path;
    for (;;) {
        file_ = HeldFile(::open(file.c_str(), O_RDWR | O_CLOEXEC | (isFolder ? O_CREAT | O_NOFOLLOW : 0), 0666));
        if (!file_) failWithErrno(path, "can't be written");
        if (!file_.lockByte(turnByte, F_WRLCK, true) && !knowsNoLocks(errno)) failWithErrno(path, "can't be claimed");
        // The previous holder may have replaced the file while this one waited.
        if (isStillAt(file, file_.get())) return;
        file_ = {};
    }
}

bool isBeingWritten(const std::string& path) {
    if (!isPlainFile(path)) return false;
    const int handle = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (handle < 0) return false;  // opening the file will raise the reason
    // Zeroes l_pid too, which F_OFD_GETLK requires.
    struct flock byte = {};
    byte.l_type = F_RDLCK;
    byte.l_whence = SEEK_SET;
    byte.l_start = claimByte;
    byte.l_len = 1;
    // A failed query counts as free.
    const bool free = ::fcntl(handle, F_OFD_GETLK, &byte) != 0 || byte.l_type == F_UNLCK;
    ::close(handle);
    return !free;
}

void awaitWriter(const std::string& path) {
    await(path, [&] { return !isBeingWritten(path); });
}

}  // namespace vexa
