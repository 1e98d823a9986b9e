// Sums, or extremes, of a window that moves down a plane:
//
//     WindowFold<int32_t, Plus> sums(width, window);
//     for each row: fill sums.next(), and call sums.fold()
//
// Nothing is ever taken out of a sum again, so that a value that is huge or no number leaves no trace in the windows
// behind it. The work for a pixel doesn't depend on the window's height, and hardly on its width.
#pragma once

#include "filter/basic_filter.h"
#include "platform/raster_core/vectorized.h"

#include <array>
#include <utility>
#include <vector>

namespace vexa {

struct Plus {
    template<class V> static V of(V a, V b) { return static_cast<V>(a + b); }
};

template<class V, class Operation>
class WindowFold {
public:
    WindowFold(int32_t width, const FilterWindow& window)
        : width_(static_cast<size_t>(width)),
          rows_(static_cast<size_t>(window.rows)),
          columns_(static_cast<size_t>(window.columns)),
          block_(width_ * rows_),
          head_(width_),
          lines_(3 * width_) {}

    V* next() { return row(entered_ % rows_); }

    // Takes the row in. Returns a result for each position of a whole window that ends in it, null as long as there is
    // none.
    const V* fold() {
        const size_t i = entered_++ % rows_;
        if (rows_ <= few) {
            if (entered_ < rows_) return nullptr;
            for (size_t r = 0; r < rows_; ++r) together_[r] = row(r);
            return along(rows_ == 1 ? row(0) : combineAll(lines_.data(), rows_, width_));
        }
        // Rows come in blocks of the window's height. A window is the end of one block and the beginning of the next.
        if (i == 0) head_.assign(row(0), row(0) + width_);
        else combine(head_.data(), head_.data(), row(i), width_);
        if (entered_ < rows_) return nullptr;
        if (i + 1 < rows_) {
            combine(lines_.data(), row(i + 1), head_.data(), width_);
            return along(lines_.data());
        }
        for (size_t r = rows_ - 1; r > 1; --r) combine(row(r - 1), row(r - 1), row(r), width_);
        return along(head_.data());
    }

private:
    V* row(size_t i) { return block_.data() + i * width_; }

    // The window's width is a sum of powers of two; `line` has the results for 1, 2, 4... columns.
    const V* along(const V* line) {
        if (columns_ > 1 && columns_ <= few) {
            for (size_t c = 0; c < columns_; ++c) together_[c] = line + c;
            return combineAll(lineBeside(line, line), columns_, width_ - columns_ + 1);
        }
        const V* result = nullptr;
        size_t done = 0;
        for (size_t power = 1;; power *= 2) {
            if (columns_ & power) {
                if (result) {
                    V* sum = lineBeside(line, line);
                    combine(sum, result, line + done, width_ - done - power + 1);
                    result = sum;
                } else {
                    result = line;
                }
                done += power;
            }
            if (done == columns_) return result;
            V* doubled = lineBeside(line, result);
            combine(doubled, line, line + power, width_ - 2 * power + 1);
            line = doubled;
        }
    }
    V* lineBeside(const V* one, const V* other) {
        V* line = lines_.data();
        while (line == one || line == other) line += width_;
        return line;
    }

    // `out` is one of the other two, or lies apart from them.
    static void combine(V* out, const V* a, const V* b, size_t count) {
        vectorized([=] {
#pragma GCC ivdep
            for (size_t x = 0; x < count; ++x) out[x] = Operation::of(a[x], b[x]);
        });
    }

    // All that `together_` points to, in one pass.
    V* combineAll(V* out, size_t lines, size_t count) {
        switch (lines) {
            case 2: return combineAll(out, count, std::index_sequence<1>());
            case 3: return combineAll(out, count, std::index_sequence<1, 2>());
            case 4: return combineAll(out, count, std::index_sequence<1, 2, 3>());
            default: return combineAll(out, count, std::index_sequence<1, 2, 3, 4>());
        }
    }
    template<size_t... line>
    V* combineAll(V* out, size_t count, std::index_sequence<line...>) {
        const std::array<const V*, few> from = together_;
        vectorized([=] {
#pragma GCC ivdep
            for (size_t x = 0; x < count; ++x) {
                V value = from[0][x];
                ((value = Operation::of(value, from[line][x])), ...);
                out[x] = value;
            }
        });
        return out;
    }

    static constexpr size_t few = 5;  // lines that are worth a pass of their own
    const size_t width_, rows_, columns_;
    std::array<const V*, few> together_{};
    size_t entered_ = 0;
    std::vector<V> block_, head_, lines_;
};

}  // namespace vexa
