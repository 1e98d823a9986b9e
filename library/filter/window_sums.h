// Weighted sums of neighbouring windows, in the widest vectors of the processor. Two rows of results are computed
// together, because they share most pixels. Each sum starts with the bias and adds its pixels row by row, so that the
// results are the same on all processors.
#pragma once

#include "platform/raster_core/vectorized.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <type_traits>
#include <vector>

namespace vexa {

// Rows of numbers that are aligned to vectors. Behind each row, `padding` more numbers may be read and written.
template<class Sum> class Rows {
public:
    static constexpr size_t padding = 128;

    Rows(int32_t count, size_t width)
        : linesPerRow_((width + padding) / std::size(Line{}.numbers) + 1),
          lines_(static_cast<size_t>(count) * linesPerRow_) {}
    Sum* operator[](int32_t row) { return lines_[static_cast<size_t>(row) * linesPerRow_].numbers; }

private:
    struct alignas(64) Line {
        Sum numbers[64 / sizeof(Sum)];
    };
    size_t linesPerRow_;
    std::vector<Line> lines_;
};

// A cell of the window, with its weights for both rows of results.
template<class Sum> struct Tap {
    int32_t column, row;
    Sum weights[2];  // for the upper and the lower row of results
    // The rows with a weight other than 0; in others even not-a-number has no effect.
    enum { End, Upper, Lower, Both } counts;
    const Sum* source = nullptr;  // the pixels of the row, beginning with this cell's column
};

// `weights` has `columns` elements a row. The window of the lower row of results is one row further down.
template<class Sum> std::vector<Tap<Sum>> tapsOf(const std::vector<double>& weights, int32_t columns) {
    const auto count = static_cast<int32_t>(weights.size());
    const auto weight = [&](int32_t i) {
        return i < 0 || i >= count ? Sum(0) : static_cast<Sum>(weights[static_cast<size_t>(i)]);
    };
    std::vector<Tap<Sum>> taps;
    for (int32_t i = 0; i < count + columns; ++i) {
        const Sum upperWeight = weight(i), lowerWeight = weight(i - columns);
        if (upperWeight == 0 && lowerWeight == 0) continue;
        taps.push_back({i % columns,
                        i / columns,
                        {upperWeight, lowerWeight},
                        lowerWeight == 0   ? Tap<Sum>::Upper
                        : upperWeight == 0 ? Tap<Sum>::Lower
                                           : Tap<Sum>::Both});
    }
    taps.emplace_back();
    return taps;
}

namespace {  // one for each file, like the loops of vectorized.h

// Computes `together` vectors at once, so that additions don't wait for each other.
template<size_t bytes, size_t together, class Sum, class Result>
inline void addUpIn(const Tap<Sum>* taps, Sum bias, size_t first, size_t count, Result* const (&results)[2]) {
    constexpr size_t lanes = bytes / sizeof(Sum), block = lanes * together;
    static_assert(block <= Rows<Sum>::padding);
    using Sums = typename VectorOf<Sum, bytes>::type;
    using Results = typename VectorOf<Result, lanes * sizeof(Result)>::type;
    for (size_t x = 0; x < count; x += block) {
        Sums sums[2][together], pixels[together];
        for (size_t i = 0; i < together; ++i) sums[0][i] = sums[1][i] = Sums{} + bias;
        const auto add = [&](const Tap<Sum>& tap, size_t row, size_t last) __attribute__((always_inline)) {
            for (size_t i = 0; i < together; ++i)
                pixels[i] = *reinterpret_cast<const Sums*>(tap.source + first + x + lanes * i);
            for (; row <= last; ++row)
                for (size_t i = 0; i < together; ++i) sums[row][i] += pixels[i] * tap.weights[row];
        };
        for (const Tap<Sum>* tap = taps; tap->counts;) {
            for (; tap->counts == Tap<Sum>::Upper; ++tap) add(*tap, 0, 0);
            for (; tap->counts == Tap<Sum>::Both; ++tap) add(*tap, 0, 1);
            for (; tap->counts == Tap<Sum>::Lower; ++tap) add(*tap, 1, 1);
        }
        for (size_t row = 0; row < 2; ++row) {
            if (!results[row]) continue;
            if constexpr (std::is_same_v<Sum, Result>) {
                for (size_t i = 0; i < together; ++i)
                    *reinterpret_cast<Sums*>(results[row] + x + lanes * i) = sums[row][i];
            } else {
                constexpr Result largestResult = std::numeric_limits<Result>::max();
                Result spare[block];  // the memory behind the last result may hold other pixels
                const bool isFullBlock = x + block <= count;
                Result* const target = isFullBlock ? results[row] + x : spare;
                for (size_t i = 0; i < together; ++i) {
                    Results some = __builtin_convertvector(sums[row][i], Results);
                    some = some > largestResult ? Results{} + largestResult : some;
                    some = some < -largestResult ? Results{} - largestResult : some;
                    *reinterpret_cast<Results*>(target + lanes * i) = some;
                }
                if (!isFullBlock) std::copy_n(spare, count - x, results[row] + x);
            }
        }
    }
}
template<class Sum, class Result>
VEXA_VECTORIZED void addUpBy(size_t vectorBytes, const Tap<Sum>* taps, Sum bias, size_t first, size_t count,
                             Result* const (&results)[2]) {
    if (vectorBytes == 64) addUpIn<64, 8>(taps, bias, first, count, results);
    else if (vectorBytes == 32) addUpIn<32, 4>(taps, bias, first, count, results);
    else addUpIn<16, 4>(taps, bias, first, count, results);
}

// Computes two rows of `count` results, beginning with the window at `first`; one of the rows may be null. If `Result`
// is float, infinite sums become the greatest number. If it is the type of the sums, up to `padding` more are written
// behind them.
template<class Sum, class Result>
void addUp(const std::vector<Tap<Sum>>& taps, Sum bias, size_t first, size_t count, Result* upper, Result* lower) {
    addUpBy(vectorBytes(), taps.data(), bias, first, count, {upper, lower});
}

}  // namespace
}  // namespace vexa
