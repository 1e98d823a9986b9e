// Majority and minority of a window that moves down a plane, and medians of great ones: the values in order.
#pragma once

#include "filter/focal_statistics.h"
#include "filter/sliding_rows.h"

#include <algorithm>
#include <vector>

namespace vexa {

template<class T> struct NanLast {
    // A plain < isn't a valid order for sorting once there are NaNs, as they would seem equal to
    // every number. Here two NaNs are equivalent and follow all numbers; for integers this is just
    // <.
    bool operator()(T a, T b) const { return a < b || (a == a && b != b); }
};

// Gathers the valid values of each window anew, then selects or sorts them. Nothing is carried
// over from one window to the next except the memory of list_.
template<class T> class Ordered {
public:
    Ordered(const PlaneView<T>& plane, const FilterWindow& window, FocalStatistic statistic)
        : window_(window), statistic_(statistic), rows_(plane, window), defined_(static_cast<size_t>(plane.width)) {}

    void enter(int32_t y) { rows_.take(y); }
    // y is the top row of the windows, and all their rows must have been taken before. Where
    // defined_ is 0, the entry in results has no meaning.
    const T* find(T* results, size_t positions, int32_t y) {
        for (size_t x = 0; x < positions; ++x) defined_[x] = find(y, x, results[x]);
        return results;
    }
    // 1 for each that is one; where two values are equally frequent there is none.
    const uint8_t* defined() const { return defined_.data(); }

private:
    bool find(int32_t y, size_t x, T& result) {
        list_.clear();
        const auto columns = static_cast<size_t>(window_.columns);
        for (int32_t r = y; r < y + window_.rows; ++r) {
            const T* values = rows_.values(r) + x;
            const uint8_t* valid = rows_.valid(r) + x;
            // Rows without holes are copied in one piece, which spares a test for each pixel.
            if (!rows_.hasHoles(r)) list_.insert(list_.end(), values, values + columns);
            else
                for (size_t c = 0; c < columns; ++c)
                    if (valid[c]) list_.push_back(values[c]);
        }
        if (list_.empty()) return false;
        if (statistic_ == FocalStatistic::median) {
            // Four values give index 1 and five give index 2, so the median is a value that occurs
            // in the window and never an average.
            const auto middle = list_.begin() + static_cast<ptrdiff_t>((list_.size() - 1) / 2);  // the lower one of two
            std::nth_element(list_.begin(), middle, list_.end(), NanLast<T>());
            result = *middle;
            return true;
        }
        std::sort(list_.begin(), list_.end(), NanLast<T>());
        const bool most = statistic_ == FocalStatistic::majority;
        // Any first run beats 0 for the majority; for the minority, the search starts from the
        // greatest possible length.
        size_t best = most ? 0 : list_.size();
        bool unique = false;
        for (size_t i = 0, end; i < list_.size(); i = end) {
            // NaN doesn't equal itself, so each NaN forms a run of its own.
            for (end = i + 1; end < list_.size() && list_[end] == list_[i];) ++end;
            const size_t length = end - i;
            // A better run ends an earlier tie. For the majority of 1, 2, 3, 3, the run of 2 ties
            // with that of 1, then the run of 3 wins. In 1, 1, 2, 2, 3 the tie remains, and there
            // is no majority.
            if (most ? length > best : length < best) best = length, result = list_[i], unique = true;
            else if (length == best) unique = false;
        }
        return unique;
    }

    const FilterWindow window_;
    const FocalStatistic statistic_;
    SlidingRows<T> rows_;
    std::vector<T> list_;
    std::vector<uint8_t> defined_;
};

}  // namespace vexa
