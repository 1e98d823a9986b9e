// Majority and minority of a moving window, and medians of large windows. The window slides along the rows with a
// histogram that changes by one column of pixels at each step (Huang et al. 1979).
#pragma once

#include "filter/basic_filter.h"
#include "filter/value_ranks.h"

namespace vexa {

// Finds the most or the least frequent value. There is no result if several values are equally frequent, or for the
// minority if there is only one value.
class FrequencyCounts {
public:
    FrequencyCounts(size_t values, size_t pixels, bool most)
        : findsMajority_(most), counts_(values), valuesByCount_(pixels + 1) {}

    void add(uint32_t rank) {
        const uint32_t count = counts_[rank]++;
        move(rank, count, count + 1);
        ++size_;
        if (count == 0) lowestCount_ = 1;
        highestCount_ = std::max(highestCount_, count + 1);
    }
    void remove(uint32_t rank) {
        const uint32_t count = counts_[rank]--;
        move(rank, count, count - 1);
        --size_;
        if (count > 1) lowestCount_ = std::min(lowestCount_, count - 1);
        if (valuesByCount_[highestCount_].values == 0) --highestCount_;
    }
    uint32_t result() {
        if (size_ == 0) return noRank;
        while (valuesByCount_[lowestCount_].values == 0) ++lowestCount_;
        const EqualCounts& found = valuesByCount_[findsMajority_ ? highestCount_ : lowestCount_];
        return found.values > 1 || (!findsMajority_ && lowestCount_ == size_) ? noRank : found.ranks;
    }

private:
    // All values with the same count: how many there are, and the exclusive or of their ranks, which for a single value
    // is its rank.
    struct EqualCounts {
        uint32_t values = 0, ranks = 0;
    };
    void move(uint32_t rank, uint32_t from, uint32_t to) {
        --valuesByCount_[from].values;
        valuesByCount_[from].ranks ^= rank;
        ++valuesByCount_[to].values;
        valuesByCount_[to].ranks ^= rank;
    }

    const bool findsMajority_;
    std::vector<uint32_t> counts_;
    std::vector<EqualCounts> valuesByCount_;  // indexed by count; element 0 isn't meaningful
    uint32_t size_ = 0, lowestCount_ = 1, highestCount_ = 0;
};

// Finds the median, of an even number of values the lower one. The search starts at the median of the previous window
// and skips groups of 32 values at once.
class MedianCounts {
public:
    MedianCounts(size_t values, size_t) : counts_(values), groupCounts_(values / step + 1) {}

    void add(uint32_t rank) {
        ++counts_[rank];
        ++groupCounts_[rank / step];
        ++size_;
        countBelow_ += rank < middle_;
    }
    void remove(uint32_t rank) {
        --counts_[rank];
        --groupCounts_[rank / step];
        --size_;
        countBelow_ -= rank < middle_;
    }
    uint32_t result() {
        if (size_ == 0) return noRank;
        const uint32_t halfSize = (size_ - 1) / 2;  // the number of values below the median
        while (countBelow_ > halfSize) {
            if (middle_ % step == 0 && countBelow_ - groupCounts_[middle_ / step - 1] > halfSize) {
                middle_ -= step;
                countBelow_ -= groupCounts_[middle_ / step];
            } else countBelow_ -= counts_[--middle_];
        }
        while (countBelow_ + counts_[middle_] <= halfSize) {
            if (middle_ % step == 0 && countBelow_ + groupCounts_[middle_ / step] <= halfSize) {
                countBelow_ += groupCounts_[middle_ / step];
                middle_ += step;
            } else countBelow_ += counts_[middle_++];
        }
        return middle_;
    }

private:
    static constexpr uint32_t step = 32;
    std::vector<uint32_t> counts_, groupCounts_;  // counts of single values, and of groups of 32 values
    uint32_t size_ = 0, middle_ = 0, countBelow_ = 0;
};

template<class T, class Counts> class CountedWindows {
public:
    template<class... How>
    CountedWindows(const PlaneView<T>& plane, const FilterWindow& window, How... how)
        : columns_(static_cast<size_t>(window.columns)),
          rows_(static_cast<size_t>(window.rows)),
          width_(static_cast<size_t>(plane.width)),
          ranks_(plane),
          counts_(ranks_.values().size(), columns_ * rows_, how...),
          hasResult_(width_) {}

    void enter(int32_t) {}  // all rows are ranked in the constructor
    const T* find(T* results, size_t positions, int32_t y) {
        const uint32_t* const ranks = ranks_.ofPixels().data() + static_cast<size_t>(y) * width_;
        const auto forColumn = [&](size_t x, auto&& work) {
            for (size_t r = 0; r < rows_; ++r)
                if (const uint32_t rank = ranks[r * width_ + x]; rank != noRank) work(rank);
        };
        const auto add = [&](uint32_t rank) { counts_.add(rank); };
        const auto remove = [&](uint32_t rank) { counts_.remove(rank); };
        for (size_t x = 0; x + 1 < columns_; ++x) forColumn(x, add);
        for (size_t x = 0; x < positions; ++x) {
            forColumn(x + columns_ - 1, add);
            const uint32_t rank = counts_.result();
            hasResult_[x] = rank != noRank;
            if (hasResult_[x]) results[x] = ranks_.values()[rank];
            forColumn(x, remove);
        }
        for (size_t x = positions; x + 1 < positions + columns_; ++x) forColumn(x, remove);
        return results;
    }
    // Has 1 for each position with a result, else 0.
    const uint8_t* defined() const { return hasResult_.data(); }

private:
    const size_t columns_, rows_, width_;
    const ValueRanks<T> ranks_;
    Counts counts_;
    std::vector<uint8_t> hasResult_;
};

}  // namespace vexa
