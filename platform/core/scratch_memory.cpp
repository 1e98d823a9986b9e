#include "platform/core/scratch_memory.h"

#include "platform/core/file.h"
#include "platform/core/scratch.h"

#include <utility>

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

namespace vexa {

ScratchMemory::ScratchMemory(size_t bytes) : bytes_(bytes) {
    const std::string folder = Draft::folderOnDisk();
    ScratchFileHelper named;  // deletes the file's name at once; the file itself exists until it is unmapped
    const std::string path = named.makeFolder("cells_") + "/cells";
    const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file < 0) failWithErrno(path, "can't be made");
    // Reserves all disk space in advance. If the disk became full later, writing to the mapping would crash the
    // process.
    do errno = ::posix_fallocate(file, 0, static_cast<off_t>(bytes_));
    while (errno == EINTR);
    void* const memory = errno ? MAP_FAILED : ::mmap(nullptr, bytes_, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    const int error = errno;
    ::close(file);
    errno = error;
    if (memory == MAP_FAILED) failWithErrno(folder, "lacks room for temporary files (TMPDIR chooses another folder)");
    memory_ = memory;
}

ScratchMemory::ScratchMemory(ScratchMemory&& other) noexcept
    : memory_(std::exchange(other.memory_, nullptr)), bytes_(other.bytes_) {}

ScratchMemory::~ScratchMemory() {
    if (memory_) ::munmap(memory_, bytes_);
}

}  // namespace vexa
