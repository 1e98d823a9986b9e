// Sums of integers in a window that moves down a plane. They are exact, so that the row that leaves the window can
// simply be subtracted. For floats use window_fold.h.
#pragma once

#include "filter/basic_filter.h"
#include "filter/line_fold.h"

namespace vexa {

template<class Value, class Sum> class RunningSums {
public:
    RunningSums(int32_t width, const FilterWindow& window)
        : width_(static_cast<size_t>(width)),
          rowFold_(width_, static_cast<size_t>(window.columns)),
          rows_(width_ * static_cast<size_t>(window.rows)),
          columns_(rowFold_.stride()) {}

    // Adds a row and subtracts the one that leaves the window. NoData pixels count as 0.
    void add(const Value* values, const uint8_t* valid) {
        vectorized([=, width = width_, old = rows_.data() + rowIndex_, sums = columns_.data()] {
#pragma GCC ivdep
            for (size_t x = 0; x < width; ++x) {
                const auto value = static_cast<Value>(valid[x] ? values[x] : 0);
                sums[x] = static_cast<Sum>(sums[x] + (value - old[x]));
                old[x] = value;
            }
        });
        rowIndex_ = rowIndex_ + width_ < rows_.size() ? rowIndex_ + width_ : 0;
    }
    // One sum for each position of the window that ends in the last row.
    const Sum* sums() {
        const Sum* result = nullptr;
        vectorized([this, out = &result] { *out = rowFold_.fold(columns_.data()); });
        return result;
    }

private:
    const size_t width_;
    LineFold<Sum, Plus> rowFold_;
    AlignedVector<Value> rows_;
    AlignedVector<Sum> columns_;  // sums of the columns under the window
    size_t rowIndex_ = 0;
};

}  // namespace vexa
