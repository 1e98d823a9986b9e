#pragma once
// One number for every cell of a block, in one stretch of memory that starts out as zeros and costs nothing until it is
// touched. A block beyond the memory budget keeps its planes in scratch files that are mapped into memory: the
// operating system then moves them in and out as they are used.

#include <cstdint>
#include <string>
#include <type_traits>
#include <utility>

namespace vexa::fmm {

struct CellMemory {
    bool scratchFile = false;
    std::string folder;  // of the scratch files; empty: the system's
};

// Zeroed memory of the given size. The space of a scratch file is reserved here, so that a full disk is an error now
// and not a crash later. Throws std::system_error.
void* mapCells(std::size_t bytes, const CellMemory& memory);
void unmapCells(void* cells, std::size_t bytes) noexcept;

template<class T> class CellPlane {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    CellPlane() = default;
    CellPlane(std::int64_t cells, const CellMemory& memory)
        : bytes_(static_cast<std::size_t>(cells) * sizeof(T)), data_(static_cast<T*>(mapCells(bytes_, memory))) {}
    CellPlane(CellPlane&& other) noexcept { swap(other); }
    CellPlane& operator=(CellPlane&& other) noexcept {
        CellPlane(std::move(other)).swap(*this);
        return *this;
    }
    ~CellPlane() { unmapCells(data_, bytes_); }

    // False for a plane that the run has no use for.
    explicit operator bool() const { return data_; }
    T& operator[](std::int64_t cell) const { return data_[cell]; }
    T* data() const { return data_; }

private:
    void swap(CellPlane& other) noexcept {
        std::swap(bytes_, other.bytes_);
        std::swap(data_, other.data_);
    }
    std::size_t bytes_ = 0;
    T* data_ = nullptr;
};

}  // namespace vexa::fmm
