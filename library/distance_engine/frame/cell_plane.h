#pragma once
// A number for each cell of a block, in contiguous zero-initialised memory. Blocks beyond the memory budget keep their
// planes in memory-mapped scratch files, which the operating system swaps as needed. Between runs of the block, these
// files aren't mapped. The system writes them again and again while a front changes cells all over the block, so a
// block that is alone keeps as many cells as possible in memory.

#include "distance_engine/frame/cell_order.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <type_traits>
#include <utility>

namespace vexa::fmm {

struct CellMemory {
    std::size_t mostBytes = SIZE_MAX;  // of the next plane; the rest of it goes to a scratch file
    std::int64_t bytesForOthers = 0;   // see DistanceSettings
    std::string folder;                // folder for scratch files; empty: the system's
    CellOrder order;                   // of all planes
};

// mapCells allocates zeroed addresses, which get memory when they are used. claimCells gives it to them at once, as far
// as it leaves enough to others, and returns for how many bytes. openCells creates a scratch file and reserves the disk
// space, because a full disk would otherwise crash the process later. mapFile lays it behind addresses. They throw
// std::system_error.
void* mapCells(std::size_t bytes);
std::size_t claimCells(void* cells, std::size_t bytes, std::int64_t bytesForOthers);
int openCells(std::size_t bytes, const std::string& folder);
void mapFile(void* cells, std::size_t bytes, int file);
void expectJumps(void* cells, std::size_t bytes, bool jumps) noexcept;
void unmapCells(void* cells, std::size_t bytes) noexcept;
void closeCells(int file) noexcept;

template<class T> class CellPlane {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    CellPlane() = default;
    CellPlane(CellIndex cells, const CellMemory& memory) : CellPlane() {
        order_ = memory.order;
        bytes_ = static_cast<std::size_t>(order_.placesFor(cells)) * sizeof(T);
        data_ = static_cast<T*>(mapCells(bytes_));
        claimedBytes_ =
            claimCells(data_, std::min(bytes_, memory.mostBytes / hugePage * hugePage), memory.bytesForOthers);
        if (isInMemory()) return;
        file_ = openCells(bytes_ - claimedBytes_, memory.folder);
        mapFile(fileCells(), bytes_ - claimedBytes_, file_);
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

    bool isInMemory() const { return claimedBytes_ == bytes_; }

    // Releases the addresses of a plane until it is used again.
    void releaseAddresses() {
        if (file_ >= 0 && claimedBytes_ == 0) unmapCells(std::exchange(data_, nullptr), bytes_);
    }
    void wake() {
        if (file_ < 0 || data_) return;
        data_ = static_cast<T*>(mapCells(bytes_));
        mapFile(data_, bytes_, file_);
    }

    // Tells whether cells are used in no order from now on. For each missing page of a scratch file, the system reads
    // megabytes around it, which is good for reading in order. With little memory, it would drop other pages for them
    // that are needed just as soon, so that a front hardly moves.
    void expectJumps(bool jumps) const {
        if (file_ >= 0) fmm::expectJumps(fileCells(), bytes_ - claimedBytes_, jumps);
    }

    // False for planes that this run doesn't need.
    explicit operator bool() const { return data_; }
    T& operator[](CellPlace place) const { return data_[static_cast<std::int64_t>(place)]; }
    T& operator[](CellIndex cell) const { return (*this)[order_.placeOf(cell)]; }

private:
    void* fileCells() const { return reinterpret_cast<std::byte*>(data_) + claimedBytes_; }
    void swap(CellPlane& other) noexcept {
        std::swap(order_, other.order_);
        std::swap(bytes_, other.bytes_);
        std::swap(claimedBytes_, other.claimedBytes_);
        std::swap(data_, other.data_);
        std::swap(file_, other.file_);
    }
    static constexpr std::size_t hugePage = std::size_t{1} << 21;
    CellOrder order_;
    std::size_t bytes_ = 0, claimedBytes_ = 0;  // the scratch file has the rest
    T* data_ = nullptr;
    int file_ = -1;
};

}  // namespace vexa::fmm
