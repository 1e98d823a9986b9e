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

// An unlinked temporary file, which disappears when it is closed, however the process ends.
int openScratchFile(const std::string& folder) {
    std::string path = folder.empty() ? std::filesystem::temp_directory_path().string() : folder;
    path += "/distance_XXXXXX";
    const int file = mkostemp(path.data(), O_CLOEXEC);
    if (file < 0) raise(errno, "cannot create a scratch file for the cells of a block");
    unlink(path.c_str());
    return file;
}

}  // namespace

int openCells(std::size_t bytes, const CellMemory& memory) {
    if (bytes == 0 || !memory.scratchFile) return -1;
    const int file = openScratchFile(memory.folder);
    int error;
    do error = posix_fallocate(file, 0, static_cast<off_t>(bytes));
    while (error == EINTR);
    if (error == 0) return file;
    close(file);
    raise(error, "not enough disk space for the cells of a block");
}

void* mapCells(std::size_t bytes, int file) {
    if (bytes == 0) return nullptr;
    const int kind = file < 0 ? MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE : MAP_SHARED;
    void* cells = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, kind, file, 0);
    if (cells == MAP_FAILED) raise(errno, "not enough memory for the cells of a block");
    if (file < 0) madvise(cells, bytes, MADV_HUGEPAGE);  // a front accesses rows that are far apart in memory
    return cells;
}

void unmapCells(void* cells, std::size_t bytes) noexcept {
    if (cells) munmap(cells, bytes);
}

void closeCells(int file) noexcept {
    if (file >= 0) close(file);
}

}  // namespace vexa::fmm
