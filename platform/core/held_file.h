// An open file with an advisory lock, which keeps off other threads and processes that ask for the lock, too. On disks
// without locks everybody goes on without one.
//
// The lock belongs to the open file, which a forked child process shares. Closing the file here would leave the lock to
// the child. Therefore the process that took the lock releases it explicitly before it closes the file.
#pragma once

#include <sys/types.h>

namespace vexa {

class HeldFile {
public:
    HeldFile() = default;
    explicit HeldFile(int handle) : handle_(handle) {}  // a handle from open()
    HeldFile(HeldFile&& other) noexcept;
    HeldFile& operator=(HeldFile&& other) noexcept;
    ~HeldFile();

    int get() const { return handle_; }
    explicit operator bool() const { return handle_ >= 0; }

    // False, with errno set, when the lock isn't available. `way` is the operation of flock().
    bool lock(int way);
    // Locks a single byte, which may lie far behind the end of the file: some file servers let nobody else read or
    // write locked bytes.
    bool lockByte(off_t place, short type, bool waits);

private:
    int handle_ = -1;
    pid_t holder_ = 0;  // the process that took the lock
};

// Whether the error with which a lock was refused means that the disk has no locks at all.
bool knowsNoLocks(int error);

}  // namespace vexa
