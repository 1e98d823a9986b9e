#include "distance_engine/frame/cell_plane.h"

#include <cerrno>
#include <cstddef>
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
    raise(error, (memory.folder + " lacks room for temporary files (TMPDIR chooses another folder)").c_str());
}

void* mapCells(std::size_t bytes, std::size_t bytesBeside, int file) {
    if (bytes == 0) return nullptr;
    constexpr int access = PROT_READ | PROT_WRITE, kind = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;
    void* const cells = mmap(nullptr, bytes, access, kind, -1, 0);
    if (cells == MAP_FAILED) raise(errno, "not enough memory for the cells of a block");
    if (file < 0) bytesBeside = bytes;
    if (bytesBeside > 0) madvise(cells, bytesBeside, MADV_HUGEPAGE);  // a front accesses rows that are far apart
    if (bytesBeside == bytes) return cells;
    void* const rest = static_cast<std::byte*>(cells) + bytesBeside;
    if (mmap(rest, bytes - bytesBeside, access, MAP_SHARED | MAP_FIXED, file, 0) != MAP_FAILED) return cells;
    const int error = errno;
    munmap(cells, bytes);
    raise(error, "not enough memory for the cells of a block");
}

void expectJumps(void* cells, std::size_t bytes, bool jumps) noexcept {
    madvise(cells, bytes, jumps ? MADV_RANDOM : MADV_NORMAL);
}

void unmapCells(void* cells, std::size_t bytes) noexcept {
    if (cells) munmap(cells, bytes);
}

void closeCells(int file) noexcept {
    if (file >= 0) close(file);
}

}  // namespace vexa::fmm
