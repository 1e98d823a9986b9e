#pragma once
// A number for each cell of a block, in contiguous zero-initialised memory that is allocated when it is first used.
// Blocks beyond the memory budget keep their planes in memory-mapped scratch files, which the operating system swaps as
// needed. Between runs of the block, these files aren't mapped. The system writes them again and again while a front
// changes cells all over the block, so a block that is alone keeps as many cells as possible in memory.

#include "distance_engine/frame/cell_order.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <type_traits>
#include <utility>

namespace vexa::fmm {

struct CellMemory {
    bool scratchFile = false;
    std::string folder;                  // folder for scratch files; empty: the system's
    std::size_t bytesBesideScratch = 0;  // the part of the next plane that stays out of the scratch file
    CellOrder order;                     // of all planes
};

// openCells creates a scratch file, or returns -1 if the memory budget makes that unnecessary. It reserves the disk
// space, because a full disk would otherwise crash the process later. mapCells allocates zeroed memory, with that file
// behind the first `bytesBeside` bytes, or no file for -1. Both throw std::system_error.
int openCells(std::size_t bytes, const CellMemory& memory);
void* mapCells(std::size_t bytes, std::size_t bytesBeside, int file);
void expectJumps(void* cells, std::size_t bytes, bool jumps) noexcept;
void unmapCells(void* cells, std::size_t bytes) noexcept;
void closeCells(int file) noexcept;

template<class T> class CellPlane {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    CellPlane() = default;
    CellPlane(CellIndex cells, const CellMemory& memory)
        : order_(memory.order),
          bytes_(static_cast<std::size_t>(order_.placesFor(cells)) * sizeof(T)),
          bytesBeside_(std::min(bytes_, memory.bytesBesideScratch) / hugePage * hugePage),
          file_(openCells(bytes_ - bytesBeside_, memory)) {
        try {
            data_ = static_cast<T*>(mapCells(bytes_, bytesBeside_, file_));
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

    // Releases the addresses of a plane until it is used again.
    void releaseAddresses() {
        if (file_ >= 0 && bytesBeside_ == 0) unmapCells(std::exchange(data_, nullptr), bytes_);
    }
    void wake() {
        if (file_ >= 0 && !data_) data_ = static_cast<T*>(mapCells(bytes_, 0, file_));
    }

    // Tells whether cells are used in no order from now on. For each missing page of a scratch file, the system reads
    // megabytes around it, which is good for reading in order. With little memory, it would drop other pages for them
    // that are needed just as soon, so that a front hardly moves.
    void expectJumps(bool jumps) const {
        if (file_ < 0) return;
        fmm::expectJumps(reinterpret_cast<std::byte*>(data_) + bytesBeside_, bytes_ - bytesBeside_, jumps);
    }

    // False for planes that this run doesn't need.
    explicit operator bool() const { return data_; }
    T& operator[](CellPlace place) const { return data_[static_cast<std::int64_t>(place)]; }
    T& operator[](CellIndex cell) const { return (*this)[order_.placeOf(cell)]; }

private:
    void swap(CellPlane& other) noexcept {
        std::swap(order_, other.order_);
        std::swap(bytes_, other.bytes_);
        std::swap(bytesBeside_, other.bytesBeside_);
        std::swap(data_, other.data_);
        std::swap(file_, other.file_);
    }
    static constexpr std::size_t hugePage = std::size_t{1} << 21;
    CellOrder order_;
    std::size_t bytes_ = 0, bytesBeside_ = 0;
    T* data_ = nullptr;
    int file_ = -1;
};

}  // namespace vexa::fmm
