// Sums or extremes of neighbouring pixels in a line, for each position of a window. To be called from `vectorized` code
// only.
//
// Lines are padded to whole vectors, because a scalar loop for the rest would take as long as hundreds of pixels.
// Results in the padding are meaningless.
#pragma once

#include "platform/raster_core/vectorized.h"

#include <cstddef>
#include <new>
#include <vector>

namespace vexa {

struct Plus {
    template<class V> static V of(V a, V b) { return static_cast<V>(a + b); }
};

// Rounds up to a length that is a multiple of the vector size for every pixel type and processor.
constexpr size_t wholeVectors(size_t pixels) { return (pixels + 63) & ~size_t{63}; }

// Memory aligned to cache lines. Vectors that cross a cache line take twice as long to load.
template<class V> struct AlignedMemory {
    static constexpr std::align_val_t place{64};
    using value_type = V;
    V* allocate(size_t count) { return static_cast<V*>(operator new(count * sizeof(V), place)); }
    void deallocate(V* memory, size_t) { operator delete(memory, place); }
    bool operator==(const AlignedMemory&) const { return true; }
};
template<class V> using AlignedVector = std::vector<V, AlignedMemory<V>>;

// `out` may be one of the other lines, but must not overlap one partly.
template<class Operation, class V, class... Line>
const V* foldLines(V* out, size_t count, const V* first, const Line*... others) {
#pragma GCC ivdep
    for (size_t x = 0; x < count; ++x) {
        V value = first[x];
        ((value = Operation::of(value, others[x])), ...);
        out[x] = value;
    }
    return out;
}

// Folds up to `few` lines at equal distances in one pass.
constexpr size_t few = 5;
template<class Operation, class V>
const V* foldFew(V* out, size_t count, const V* line, size_t lines, size_t distance) {
    const auto lineAt = [=](size_t i) { return line + i * distance; };
    switch (lines) {
        case 1: return line;
        case 2: return foldLines<Operation>(out, count, line, lineAt(1));
        case 3: return foldLines<Operation>(out, count, line, lineAt(1), lineAt(2));
        case 4: return foldLines<Operation>(out, count, line, lineAt(1), lineAt(2), lineAt(3));
        default: return foldLines<Operation>(out, count, line, lineAt(1), lineAt(2), lineAt(3), lineAt(4));
    }
}

template<class V, class Operation> class LineFold {
public:
    LineFold(size_t width, size_t columns)
        : columns_(columns),
          count_(wholeVectors(width)),
          stride_(count_ + wholeVectors(columns)),
          lines_(3 * stride_) {}

    size_t stride() const { return stride_; }  // the memory needed for a line, with zeros behind its pixels

    // Returns a result for each position, or the line itself for a window of one column.
    const V* fold(const V* line) {
        return columns_ <= few ? foldFew<Operation>(lines_.data(), count_, line, columns_, 1) : foldMany(line);
    }

private:
    // Builds the results for 1, 2, 4... columns by doubling, and combines those whose widths add up to the window's.
    const V* foldMany(const V* line) {
        const V* result = nullptr;
        size_t foldedColumns = 0;
        for (size_t power = 1;; power *= 2) {
            if (columns_ & power) {
                result =
                    result ? foldLines<Operation>(lineBeside(line, line), count_, result, line + foldedColumns) : line;
                foldedColumns += power;
            }
            if (foldedColumns == columns_) return result;
            line = foldLines<Operation>(lineBeside(line, result), count_, line, line + power);
        }
    }
    V* lineBeside(const V* one, const V* other) {
        V* line = lines_.data();
        while (line == one || line == other) line += stride_;
        return line;
    }

    const size_t columns_, count_, stride_;
    AlignedVector<V> lines_;
};

}  // namespace vexa
