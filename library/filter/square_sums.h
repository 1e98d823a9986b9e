// Weighted sums of 3 x 3 or 5 x 5 windows in double precision. Each row is read once and added to all windows that
// contain it; unfinished sums are kept in separate lines. The results are bit for bit those of window_sums.h, because
// each sum starts with the bias and adds its pixels row by row.
#pragma once

#include "filter/window_sums.h"

#include <array>
#include <utility>

namespace vexa {
namespace {  // one for each file, like the loops of vectorized.h

template<size_t cells> class SquareSums {
public:
    // One weight for each pixel. For 5 x 5 kernels with many zeros, window_sums.h is faster.
    SquareSums(const std::vector<double>& weights, double bias, size_t width) : bias_(bias), lines_(cells, width) {
        std::ranges::copy(weights, weights_.begin());
        for (size_t i = 0; i < weights_.size(); ++i) counting_ |= static_cast<uint32_t>(weights_[i] != 0) << i;
    }

    // Adds the part of the next row that `count` windows from `first` on cover. All parts but the last must be
    // multiples of 16. Results are complete as soon as the topmost windows have all their rows.
    const double* add(Rows<double>& row, size_t first, size_t count) {
        std::array<double*, cells> lines;
        for (size_t i = 0; i < cells; ++i) lines[i] = lines_[static_cast<int32_t>(i)] + first;
        if (counting_ == all) add<true>(row[0] + first, lines, count);
        else add<false>(row[0] + first, lines, count);
        return lines[0];
    }

private:
    using Sums = VectorOf<double, 64>::type;
    static constexpr size_t lanes = sizeof(Sums) / sizeof(double), together = cells == 3 ? 2 : 1;
    static_assert(lanes * (together + 1) <= Rows<double>::padding);
    static constexpr uint32_t all = (uint32_t{1} << cells * cells) - 1;

    // `lines[i]` has the sums of windows with i rows so far. The finished sums replace lines[0].
    template<bool allCount>
    VEXA_VECTORIZED void add(const double* row, std::array<double*, cells> lines, size_t count) const {
        const double bias = bias_;
        const uint32_t counting = counting_;
        Sums factors[cells * cells];
        for (size_t i = 0; i < weights_.size(); ++i) factors[i] = Sums{} + weights_[i];
        const auto at = [](const double* numbers) __attribute__((always_inline)) {
            return reinterpret_cast<Sums*>(const_cast<double*>(numbers));
        };
        for (size_t x = 0; x < count; x += lanes * together) {
            Sums pixels[cells][together];  // the pixels for each column of the window
            for (size_t i = 0; i < together; ++i) {
                const double* const here = row + x + lanes * i;
                const Sums some = *at(here), next = *at(here + lanes);
                // Shifted vectors are shuffled together, because loads across cache lines would dominate the time.
                [&]<size_t... lane>(std::index_sequence<lane...>) __attribute__((always_inline)) {
                    pixels[0][i] = some;
                    pixels[1][i] = __builtin_shufflevector(some, next, (lane + 1)...);
                    pixels[2][i] = __builtin_shufflevector(some, next, (lane + 2)...);
                    if constexpr (cells == 5) {
                        pixels[3][i] = __builtin_shufflevector(some, next, (lane + 3)...);
                        pixels[4][i] = __builtin_shufflevector(some, next, (lane + 4)...);
                    }
                }
                (std::make_index_sequence<lanes>());
            }
            for (size_t r = cells; r-- > 0;) {
                Sums sums[together];
                for (size_t i = 0; i < together; ++i) sums[i] = r > 0 ? *at(lines[r] + x + lanes * i) : Sums{} + bias;
#pragma GCC unroll 5
                for (size_t c = 0; c < cells; ++c)
                    // Pixels with weight 0 are skipped, so that not-a-number has no effect there.
                    if (allCount || __builtin_expect(counting >> (r * cells + c) & 1, 1))
                        for (size_t i = 0; i < together; ++i) sums[i] += pixels[c][i] * factors[r * cells + c];
                for (size_t i = 0; i < together; ++i) *at(lines[(r + 1) % cells] + x + lanes * i) = sums[i];
            }
        }
    }

    std::array<double, cells * cells> weights_;
    const double bias_;
    uint32_t counting_ = 0;  // a bit for each weight that isn't 0
    Rows<double> lines_;
};

}  // namespace
}  // namespace vexa
