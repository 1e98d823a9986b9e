// An open file with a lock that keeps other threads and processes off, as long as they ask for one, too. Some disks know no
// locks: there everybody works.
//
// The lock belongs to the open file, and a child that a host forks has that as well. Closing it here would leave the lock
// to the child, however long that lives: so it's given back first, by the process that took it alone.
#pragma once

#include <sys/types.h>

namespace vexa {

class HeldFile {
public:
    HeldFile() = default;
    explicit HeldFile(int handle) : handle_(handle) {}  // as open() gives it
    HeldFile(HeldFile&& other) noexcept;
    HeldFile& operator=(HeldFile&& other) noexcept;
    ~HeldFile();

    int get() const { return handle_; }
    explicit operator bool() const { return handle_ >= 0; }

    // False with errno where it isn't to be had. `way` is that of flock.
    bool lock(int way);
    // Of one byte, which may lie far behind the end: on shares of some servers nobody else reads or writes what is locked.
    bool lockByte(off_t place, short type, bool waits);

private:
    int handle_ = -1;
    pid_t holder_ = 0;  // of a lock
};

// Whether a disk that gave this reason for a lock that it refused knows none at all.
bool knowsNoLocks(int error);

}  // namespace vexa
