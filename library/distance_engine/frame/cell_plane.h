#pragma once
// One number for every cell of a block, in one stretch of memory that starts out as zeros and costs nothing until it is
// touched. A block beyond the memory budget keeps its planes in scratch files that are mapped into memory: the
// operating system then moves them in and out as they are used. While a block rests, these need no addresses, either.

#include <cstdint>
#include <string>
#include <type_traits>
#include <utility>

namespace vexa::fmm {

struct CellMemory {
    bool scratchFile = false;
    std::string folder;  // of the scratch files; empty: the system's
};

// Zeroed memory of the given size, or that of the file, which openCells has made: -1 when it needs none. The file's space is
// reserved there, so that a full disk is an error now and not a crash later. They throw std::system_error.
int openCells(std::size_t bytes, const CellMemory& memory);
void* mapCells(std::size_t bytes, int file);
void unmapCells(void* cells, std::size_t bytes) noexcept;
void closeCells(int file) noexcept;

template<class T> class CellPlane {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    CellPlane() = default;
    CellPlane(std::int64_t cells, const CellMemory& memory)
        : bytes_(static_cast<std::size_t>(cells) * sizeof(T)), file_(openCells(bytes_, memory)) {
        try {
            data_ = static_cast<T*>(mapCells(bytes_, file_));
        } catch (...) {
            closeCells(file_);
            throw;
        }
    }
    CellPlane(CellPlane&& other) noexcept { swap(other); }
    CellPlane& operator=(CellPlane&& other) noexcept {
        CellPlane(std::move(other)).swap(*this);
        return *this;
    }
    ~CellPlane() {
        unmapCells(data_, bytes_);
        closeCells(file_);
    }

    // Nobody looks at the cells of a plane that rests.
    void rest() {
        if (file_ >= 0) unmapCells(std::exchange(data_, nullptr), bytes_);
    }
    void wake() {
        if (file_ >= 0 && !data_) data_ = static_cast<T*>(mapCells(bytes_, file_));
    }

    // False for a plane that the run has no use for.
    explicit operator bool() const { return data_; }
    T& operator[](std::int64_t cell) const { return data_[cell]; }
    T* data() const { return data_; }

private:
    void swap(CellPlane& other) noexcept {
        std::swap(bytes_, other.bytes_);
        std::swap(data_, other.data_);
        std::swap(file_, other.file_);
    }
    std::size_t bytes_ = 0;
    T* data_ = nullptr;
    int file_ = -1;
};

}  // namespace vexa::fmm
