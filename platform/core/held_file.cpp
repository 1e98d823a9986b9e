/*
 * Wraps flock() for whole files and open file description locks for single bytes. Both kinds
 * belong to the open file, so the recorded process id decides who releases them.
 */
#include "platform/core/held_file.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>
#include <utility>

namespace vexa {
namespace {

struct flock bytes(off_t from, off_t count, short type) {
    // The F_OFD commands require that l_pid is 0.
    struct flock range = {};
    range.l_type = type;
    range.l_whence = SEEK_SET;
    range.l_start = from;
    range.l_len = count;
    return range;
}

}  // namespace

HeldFile::HeldFile(HeldFile&& other) noexcept
    : handle_(std::exchange(other.handle_, -1)), holder_(std::exchange(other.holder_, 0)) {}
HeldFile& HeldFile::operator=(HeldFile&& other) noexcept {
    // The former file and its lock pass to `other`, whose destructor releases them.
    std::swap(handle_, other.handle_);
    std::swap(holder_, other.holder_);
    return *this;
}
HeldFile::~HeldFile() {
    if (handle_ < 0) return;
    // A forked child has another id, so it only closes its handle.
    if (holder_ == ::getpid()) {
        // A length of 0 reaches to the end of any file, so this covers whichever bytes were
        // locked.
        struct flock all = bytes(0, 0, F_UNLCK);
        ::fcntl(handle_, F_OFD_SETLK, &all);
        ::flock(handle_, LOCK_UN);
    }
    ::close(handle_);
}

bool HeldFile::lock(int way) {
    int locked;
    do locked = ::flock(handle_, way);
    while (locked != 0 && errno == EINTR);
    if (locked == 0) holder_ = ::getpid();
    return locked == 0;
}

bool HeldFile::lockByte(off_t place, short type, bool waits) {
    struct flock byte = bytes(place, 1, type);
    int locked;
    do locked = ::fcntl(handle_, waits ? F_OFD_SETLKW : F_OFD_SETLK, &byte);
    while (locked != 0 && errno == EINTR);
    if (locked == 0) holder_ = ::getpid();
    return locked == 0;
}

bool knowsNoLocks(int error) { return error == EINVAL || error == ENOLCK || error == EOPNOTSUPP || error == ENOSYS; }

}  // namespace vexa
