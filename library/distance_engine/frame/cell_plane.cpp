#include "distance_engine/frame/cell_plane.h"

#include <cerrno>
#include <filesystem>
#include <system_error>

#include <fcntl.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <unistd.h>

namespace vexa::fmm {

namespace {

[[noreturn]] void raise(int error, const char* what) { throw std::system_error(error, std::generic_category(), what); }

// A file without a name: it is gone when the last mapping is, however the process ends.
int openScratchFile(const std::string& folder) {
    std::string path = folder.empty() ? std::filesystem::temp_directory_path().string() : folder;
    path += "/distance_XXXXXX";
    const int file = mkostemp(path.data(), O_CLOEXEC);
    if (file < 0) raise(errno, "cannot create a scratch file for the cells of a block");
    unlink(path.c_str());
    return file;
}

}  // namespace

void* mapCells(std::size_t bytes, const CellMemory& memory) {
    if (bytes == 0) return nullptr;
    if (!memory.scratchFile) {
        void* cells = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (cells == MAP_FAILED) raise(errno, "not enough memory for the cells of a block");
        madvise(cells, bytes, MADV_HUGEPAGE);  // a front touches rows that lie far apart
        return cells;
    }
    const int file = openScratchFile(memory.folder);
    int error;
    do error = posix_fallocate(file, 0, static_cast<off_t>(bytes));
    while (error == EINTR);
    void* cells = MAP_FAILED;
    if (error == 0) {
        cells = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
        error = errno;
    }
    close(file);
    if (cells == MAP_FAILED) raise(error, "not enough disk space for the cells of a block");
    return cells;
}

void unmapCells(void* cells, std::size_t bytes) noexcept {
    if (cells) munmap(cells, bytes);
}

}  // namespace vexa::fmm
