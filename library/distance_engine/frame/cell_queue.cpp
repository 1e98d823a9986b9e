#include "distance_engine/frame/cell_queue.h"

#include <algorithm>
#include <cmath>

namespace vexa::fmm {

void CellQueue::orderHeap() {
    for (std::size_t i = (heap_.size() + 2) / 4; i-- > 0;) sink(i, heap_[i]);
}

void CellQueue::openNextBin(Row& row) {
    while (row.bins[row.nextBin].empty()) ++row.nextBin;
    heap_.swap(row.bins[row.nextBin++]);
    row.entries -= heap_.size();

    std::size_t validCount = 0;
    for (const Entry& entry : heap_) {
        heap_[validCount] = entry;
        validCount += (*cells_)[entry.cell].value == valueOf(entry.rank);
    }
    heap_.resize(validCount);
    largeHeap_ = usualHeap;
    if (validCount > largeHeap_) return spread();
    orderHeap();

    // The cells of a bin are scattered over the raster. They and their neighbours are prefetched one bin ahead.
    if (row.nextBin < binCount)
        for (const Entry& entry : row.bins[row.nextBin])
            for (const CellIndex middle : {entry.cell - stride_, entry.cell, entry.cell + stride_}) {
                __builtin_prefetch(&(*cells_)[middle - 1]);
                __builtin_prefetch(&(*cells_)[middle + 1]);
            }
}

// Distributes the heap over a new row of bins. The first row also takes the pile.
void CellQueue::spread() {
    std::vector<Entry> entries;
    entries.swap(heap_);
    if (depth_ == 0) {
        entries.insert(entries.end(), pile_.begin(), pile_.end());
        pile_.clear();
    }
    if (depth_ < mostRows) {
        rows_.resize(std::max<std::size_t>(rows_.size(), depth_ + 1));
        if (chooseBins(entries, rows_[depth_])) ++depth_;
    }
    for (const Entry& entry : entries) listFor(valueOf(entry.rank)).push_back(entry);
    orderHeap();
    largeHeap_ = std::max(usualHeap, 2 * heap_.size());
}

// Chooses the width of bins so that the next ones contain a few dozen entries each, estimated from a sample. Returns
// false if bins aren't worthwhile.
bool CellQueue::chooseBins(const std::vector<Entry>& entries, Row& row) const {
    if (entries.size() < usualHeap) return false;
    constexpr std::size_t sampleSize = 256;
    std::array<std::uint64_t, sampleSize> sample;
    for (std::size_t i = 0; i < sampleSize; ++i) sample[i] = entries[i * (entries.size() - 1) / (sampleSize - 1)].rank;
    std::sort(sample.begin(), sample.end());
    const auto lowestEntry = std::min_element(entries.begin(), entries.end());
    // The lowest eighth of the entries, or more if their values are all equal.
    const auto upTo = std::upper_bound(sample.begin() + sampleSize / 8, sample.end() - 1, lowestEntry->rank);

    const auto count = static_cast<double>(entries.size());
    const double span = valueOf(*upTo) - valueOf(lowestEntry->rank);
    const double density = static_cast<double>(upTo - sample.begin()) / sampleSize * count / span;
    const double perBin = std::max(32.0, count / (binCount / 2));
    if (!std::isfinite(density))  // all are equal
        return false;
    row.lowestValue = valueOf(lowestEntry->rank);
    row.binsPerValue = density / perBin;
    row.nextBin = 0;
    return true;
}

}  // namespace vexa::fmm
