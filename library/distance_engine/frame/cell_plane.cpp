/*
 * Obtains address ranges from the kernel, fills them with memory and puts a scratch file behind
 * what remains. A range is mapped whole, then claimed from its start, and the file is mapped over
 * the unclaimed tail. Steps that must succeed throw; madvise is only a hint, so its result is
 * ignored.
 */
#include "distance_engine/frame/cell_plane.h"

#include "platform/core/usable_memory.h"

#include <algorithm>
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
    std::string path = folder + "/distance_XXXXXX";
    const int file = mkostemp(path.data(), O_CLOEXEC);
    if (file < 0) raise(errno, "cannot create a scratch file for the cells of a block");
    unlink(path.c_str());
    return file;
}

}  // namespace

void* mapCells(std::size_t bytes) {
    if (bytes == 0) return nullptr;
    constexpr int access = PROT_READ | PROT_WRITE, kind = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;
    void* const cells = mmap(nullptr, bytes, access, kind, -1, 0);
    if (cells == MAP_FAILED) raise(errno, "not enough memory for the cells of a block");
    return cells;
}

std::size_t claimCells(void* cells, std::size_t bytes, std::int64_t bytesForOthers) {
    constexpr std::size_t step = std::size_t{16} << 20, page = 4096;
    madvise(cells, bytes, MADV_HUGEPAGE);  // a front accesses rows that are far apart
    for (std::size_t from = 0; from < bytes; from += step) {
        const std::size_t end = std::min(from + step, bytes);
        // Asks again before each 16 MiB, as the steps before have used memory. If the third step
        // for 40 MiB would leave too little, 32 MiB are returned, which is page-aligned as mapFile
        // needs.
        if (bytesForOthers > 0 && sharedFreeMemory() - static_cast<std::int64_t>(end - from) < bytesForOthers)
            return from;
        // One write per page makes the system supply it. The zeros overwrite what is there, so the
        // cells must be fresh.
        for (std::size_t i = from; i < end; i += page) static_cast<volatile char*>(cells)[i] = 0;
    }
    return bytes;
}

int openCells(std::size_t bytes, const std::string& wantedFolder) {
    const std::string folder = wantedFolder.empty() ? std::filesystem::temp_directory_path().string() : wantedFolder;
    const int file = openScratchFile(folder);
    int error;
    // The error is returned, not put in errno, so the close below can't change it.
    do error = posix_fallocate(file, 0, static_cast<off_t>(bytes));
    while (error == EINTR);
    if (error == 0) return file;
    close(file);
    raise(error, (folder + " lacks room for temporary files (TMPDIR chooses another folder)").c_str());
}

void mapFile(void* cells, std::size_t bytes, int file) {
    // MAP_FIXED replaces the pages in place, so the addresses stay the same. MAP_SHARED carries
    // writes to the file, where they outlast an unmapping.
    if (mmap(cells, bytes, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED, file, 0) == MAP_FAILED)
        raise(errno, "not enough memory for the cells of a block");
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
