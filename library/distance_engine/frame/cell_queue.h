#pragma once
// A priority queue of the cells that wait to become final, ordered by value and then by position. This order is unique,
// so results depend neither on the storage of cells nor on the time when they were pushed.
//
// If the value of a waiting cell falls, it is pushed again. Entries with an outdated value have to be skipped when they
// come out.
//
// The front of a large raster has hundreds of thousands of cells, too many for a fast heap. So only the lowest values
// are in a heap. The others lie unsorted in a row of bins by value, and values beyond the last bin lie on a pile. When
// the heap is empty, the next bin becomes the heap; when the bins are empty, the pile is distributed over them.
//
// Values may be very uneven: if a front stops at a barrier, thousands of high values and a few low ones fall into one
// bin. So a heap that grows too large is distributed over a finer row of bins, which covers the range of the bin that
// it came from.

#include "distance_engine/frame/cells.h"

#include <array>
#include <bit>
#include <cstdint>
#include <vector>

namespace vexa::fmm {

class CellQueue {
public:
    // The cells are needed to drop outdated entries, and to prefetch cells before their turn.
    explicit CellQueue(const Tiles& tiles) : cells_(&tiles.cells), stride_(tiles.stride()) {}

    bool empty() const { return heap_.empty(); }
    double topValue() const { return valueOf(heap_.front().rank); }
    CellIndex topCell() const { return heap_.front().cell; }

    void push(double value, CellIndex cell) {
        const Entry entry{rankOf(value), cell};
        std::vector<Entry>& place = listFor(value);
        place.push_back(entry);
        if (&place == &heap_) {
            rise(heap_.size() - 1, entry);
            if (heap_.size() > largeHeap_) spread();
        }
        refill();
    }

    void pop() {
        const Entry last = heap_.back();
        heap_.pop_back();
        if (heap_.empty()) refill();
        else sink(0, last);
    }

private:
    // The value is stored as an integer with the same order. Together with the cell an entry then compares like a
    // single large number, without a branch that couldn't be predicted.
    struct Entry {
        std::uint64_t rank;
        CellIndex cell;
        bool operator<(const Entry& other) const { return key() < other.key(); }

    private:
        __extension__ using Key = unsigned __int128;
        Key key() const { return Key{rank} << 64 | static_cast<std::uint64_t>(cell); }
    };
    static constexpr std::uint64_t signBit = std::uint64_t{1} << 63;
    static std::uint64_t rankOf(double value) {
        const auto bits = std::bit_cast<std::uint64_t>(value);
        return bits & signBit ? ~bits : bits | signBit;
    }
    static double valueOf(std::uint64_t rank) { return std::bit_cast<double>(rank & signBit ? rank ^ signBit : ~rank); }

    // --- the heap, in which each entry has four children
    // -----------------------------------------------------------------

    void rise(std::size_t hole, Entry entry) {
        while (hole > 0) {
            const std::size_t parent = (hole - 1) / 4;
            if (!(entry < heap_[parent])) break;
            heap_[hole] = heap_[parent];
            hole = parent;
        }
        heap_[hole] = entry;
    }

    void sink(std::size_t hole, Entry entry) {
        const std::size_t count = heap_.size();
        Entry* const heap = heap_.data();
        const auto lesser = [heap](std::size_t a, std::size_t b) { return heap[b] < heap[a] ? b : a; };
        for (std::size_t child = 4 * hole + 1; child < count; child = 4 * hole + 1) {
            std::size_t lowestChild = child;
            if (child + 3 < count) lowestChild = lesser(lesser(child, child + 1), lesser(child + 2, child + 3));
            else
                while (++child < count) lowestChild = lesser(lowestChild, child);
            if (!(heap[lowestChild] < entry)) break;
            heap[hole] = heap[lowestChild];
            hole = lowestChild;
        }
        heap[hole] = entry;
    }

    // --- the bins ----------------------------------------------------------------------------------------------------

    static constexpr int binCount = 1024, mostRows = 4;
    static constexpr std::size_t usualHeap = 512;

    struct Row {
        std::array<std::vector<Entry>, binCount> bins;
        std::size_t entries = 0;  // in all bins
        int nextBin = 0;          // the first bin that hasn't been opened yet
        double lowestValue = 0, binsPerValue = 0;
        // The bin of a value. It is monotone even with rounding errors, so later bins never contain lower values.
        double binOf(double value) const { return (value - lowestValue) * binsPerValue; }
    };

    std::vector<Entry>& listFor(double value) {
        for (int r = 0; r < depth_; ++r) {
            Row& row = rows_[r];
            const double bin = row.binOf(value);
            if (!(bin >= row.nextBin)) continue;  // belongs to a bin that has been opened: use the finer row
            if (bin < binCount) {
                ++row.entries;
                return row.bins[static_cast<int>(bin)];
            }
            if (r == 0) return pile_;
            if (row.nextBin == binCount) return heap_;
            ++row.entries;
            return row.bins.back();
        }
        return heap_;
    }

    void refill() {
        while (heap_.empty() && (depth_ > 0 || !pile_.empty())) {
            if (depth_ == 0) spread();
            else if (rows_[depth_ - 1].entries == 0) --depth_;
            else openNextBin(rows_[depth_ - 1]);
        }
    }

    void openNextBin(Row& row);
    void spread();
    bool chooseBins(const std::vector<Entry>& entries, Row& row) const;
    void orderHeap();

    const CellPlane<Cell>* cells_;
    CellIndex stride_;
    std::vector<Entry> heap_, pile_;
    std::vector<Row> rows_;              // each covers a single bin of the row before
    int depth_ = 0;                      // number of rows in use
    std::size_t largeHeap_ = usualHeap;  // size at which a heap is distributed
};

}  // namespace vexa::fmm
