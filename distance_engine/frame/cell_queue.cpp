#include "distance_engine/frame/cell_queue.h"

#include <algorithm>
#include <cmath>

namespace vexa::fmm {

void CellQueue::orderHeap() {
    for (std::size_t i = (heap_.size() + 2) / 4; i-- > 0;)
        sink(i, heap_[i]);
}

void CellQueue::openNextBin() {
    while (bins_[nextBin_].empty())
        ++nextBin_;
    heap_.swap(bins_[nextBin_++]);
    binned_ -= heap_.size();

    std::size_t kept = 0;
    for (const Entry& entry : heap_) {
        heap_[kept] = entry;
        kept += cells_[entry.cell].value == valueOf(entry.rank);
    }
    heap_.resize(kept);
    orderHeap();

    // The cells of a bin lie all over the raster. Asked for one bin ahead, they and their neighbours are there in time.
    if (nextBin_ < binCount)
        for (const Entry& entry : bins_[nextBin_])
            for (const CellIndex middle : {entry.cell - stride_, entry.cell, entry.cell + stride_}) {
                __builtin_prefetch(cells_ + middle - 1);
                __builtin_prefetch(cells_ + middle + 1);
            }
}

void CellQueue::spread() {
    std::vector<Entry> entries;
    entries.swap(heap_);
    entries.insert(entries.end(), pile_.begin(), pile_.end());
    pile_.clear();
    chooseBins(entries);
    for (const Entry& entry : entries)
        placeOf(valueOf(entry.rank)).push_back(entry);
    orderHeap();
    largeHeap_ = std::max<std::size_t>(1024, 2 * heap_.size());
}

/// Bins so narrow that the next ones hold a few dozen entries each, judged by a sample: values may bunch anywhere.
void CellQueue::chooseBins(const std::vector<Entry>& entries) {
    nextBin_ = 1;
    binsPerValue_ = 0;
    if (entries.size() <= binCount)
        return;
    constexpr std::size_t sampled = 256;
    std::array<std::uint64_t, sampled> sample;
    for (std::size_t i = 0; i < sampled; ++i)
        sample[i] = entries[i * (entries.size() - 1) / (sampled - 1)].rank;
    std::sort(sample.begin(), sample.end());
    const auto least = std::min_element(entries.begin(), entries.end());
    // The cheapest eighth of the entries, or more when all of those are equal.
    const auto upTo = std::upper_bound(sample.begin() + sampled / 8, sample.end() - 1, least->rank);

    binsFrom_ = valueOf(least->rank);
    const auto count = static_cast<double>(entries.size());
    const double density = static_cast<double>(upTo - sample.begin()) / sampled * count / (valueOf(*upTo) - binsFrom_);
    const double perBin = std::max(32.0, count / (binCount / 2));
    if (std::isfinite(density)) {  // not when all are equal
        binsPerValue_ = density / perBin;
        nextBin_ = 0;
    }
}

}  // namespace vexa::fmm
