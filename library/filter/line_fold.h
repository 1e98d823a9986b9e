// Sums, or extremes, of as many neighbours in a line as a window is wide. All of it is to be called from `vectorized`.
//
// Lines have room for more than their pixels, so that vector loops end without a rest: such a rest took as long as
// hundreds of pixels. What comes out there means nothing.
#pragma once

#include "platform/raster_core/vectorized.h"

#include <cstddef>
#include <new>
#include <vector>

namespace vexa {

struct Plus {
    template<class V> static V of(V a, V b) { return static_cast<V>(a + b); }
};

// So many that a vector of any type and processor is whole.
constexpr size_t wholeVectors(size_t pixels) { return (pixels + 63) & ~size_t{63}; }

// Memory that begins where vectors do: those that lie across two lines of the cache take twice as long.
template<class V> struct AlignedMemory {
    static constexpr std::align_val_t place{64};
    using value_type = V;
    V* allocate(size_t count) { return static_cast<V*>(operator new(count * sizeof(V), place)); }
    void deallocate(V* memory, size_t) { operator delete(memory, place); }
    bool operator==(const AlignedMemory&) const { return true; }
};
template<class V> using AlignedVector = std::vector<V, AlignedMemory<V>>;

// `out` is one of the others, or lies apart from them.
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

// Up to `few` lines that lie at the same distance from each other, in one pass.
constexpr size_t few = 5;
template<class Operation, class V>
const V* foldFew(V* out, size_t count, const V* line, size_t lines, size_t distance) {
    const auto at = [=](size_t i) { return line + i * distance; };
    switch (lines) {
        case 1: return line;
        case 2: return foldLines<Operation>(out, count, line, at(1));
        case 3: return foldLines<Operation>(out, count, line, at(1), at(2));
        case 4: return foldLines<Operation>(out, count, line, at(1), at(2), at(3));
        default: return foldLines<Operation>(out, count, line, at(1), at(2), at(3), at(4));
    }
}

template<class V, class Operation> class LineFold {
public:
    LineFold(size_t width, size_t columns)
        : columns_(columns),
          count_(wholeVectors(width)),
          stride_(count_ + wholeVectors(columns)),
          lines_(3 * stride_) {}

    size_t stride() const { return stride_; }  // the room that a line needs; zeros lie behind its pixels

    // A result for each position; the line itself when the window is one column wide.
    const V* fold(const V* line) {
        return columns_ <= few ? foldFew<Operation>(lines_.data(), count_, line, columns_, 1) : foldMany(line);
    }

private:
    // The window's width is a sum of powers of two; `line` has the results for 1, 2, 4... columns.
    const V* foldMany(const V* line) {
        const V* result = nullptr;
        size_t done = 0;
        for (size_t power = 1;; power *= 2) {
            if (columns_ & power) {
                result = result ? foldLines<Operation>(lineBeside(line, line), count_, result, line + done) : line;
                done += power;
            }
            if (done == columns_) return result;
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
