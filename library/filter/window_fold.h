// Sums or extremes of a window that moves down a plane:
//
//     WindowFold<double, Plus> sums(width, window);
//     for each row: fill sums.nextRow(), and call sums.fold()
//
// Values are never subtracted from a sum, so that a huge value or not-a-number doesn't affect later windows. The time
// for a pixel doesn't depend on the height of the window, and hardly on its width (van Herk 1992, Gil and Werman 1993).
#pragma once

#include "filter/basic_filter.h"
#include "filter/line_fold.h"

namespace vexa {

template<class V, class Operation> class WindowFold {
public:
    WindowFold(int32_t width, const FilterWindow& window)
        : rows_(static_cast<size_t>(window.rows)),
          count_(wholeVectors(static_cast<size_t>(width))),
          rowFold_(static_cast<size_t>(width), static_cast<size_t>(window.columns)),
          block_(rowFold_.stride() * rows_),
          head_(rowFold_.stride()),
          line_(rowFold_.stride()) {}

    V* nextRow() { return row(rowIndex_); }

    // Adds the row. Returns the results for all windows that end in this row; null until there are enough rows.
    const V* fold() {
        const V* result = nullptr;
        vectorized([this, out = &result] { *out = foldInline(); });
        return result;
    }
    // The same for callers that are `vectorized` already.
    const V* foldInline() {
        const size_t i = rowIndex_;
        rowIndex_ = i + 1 < rows_ ? i + 1 : 0;
        hasFullBlock_ |= rowIndex_ == 0;
        if (rows_ <= few) {
            if (!hasFullBlock_) return nullptr;
            return rowFold_.fold(foldFew<Operation>(line_.data(), count_, row(0), rows_, rowFold_.stride()));
        }
        // Rows are grouped in blocks of the window's height. A window consists of the end of one block and the
        // beginning of the next.
        if (i == 0) std::copy_n(row(0), count_, head_.data());
        else foldLines<Operation>(head_.data(), count_, head_.data(), row(i));
        if (!hasFullBlock_) return nullptr;
        if (rowIndex_ > 0)
            return rowFold_.fold(foldLines<Operation>(line_.data(), count_, row(rowIndex_), head_.data()));
        for (size_t r = rows_ - 1; r > 1; --r) foldLines<Operation>(row(r - 1), count_, row(r - 1), row(r));
        return rowFold_.fold(head_.data());
    }

private:
    V* row(size_t i) { return block_.data() + i * rowFold_.stride(); }

    const size_t rows_, count_;
    size_t rowIndex_ = 0;        // index of the next row in its block
    bool hasFullBlock_ = false;  // at least one block is complete
    LineFold<V, Operation> rowFold_;
    AlignedVector<V> block_, head_, line_;
};

}  // namespace vexa
