#include "filter/square_sums.h"

#include <gtest/gtest.h>

#include <bit>
#include <random>

namespace vexa {
namespace {

// Both ways to add up must give the same bits, because the processor decides which one is used.
template<size_t cells> void expectSameBits(bool withZeros) {
    constexpr size_t height = cells + 3, width = 50, results = width - cells + 1;
    std::mt19937 random(1);
    std::vector<double> weights(cells * cells);
    for (double& weight : weights) weight = static_cast<double>(random()) / 1e9 - 2;
    if (withZeros) weights[0] = weights[cells + 1] = 0;
    Rows<double> rows(height, width), expected(2, results);
    for (int32_t y = 0; y < static_cast<int32_t>(height); ++y)
        for (size_t x = 0; x < width; ++x) rows[y][x] = static_cast<double>(random()) / 3e5;
    rows[0][0] = std::numeric_limits<double>::quiet_NaN();  // only the first window contains it

    SquareSums<cells> sums(weights, 0.3, width);
    std::vector<Tap<double>> taps = tapsOf<double>(weights, cells);
    for (int32_t y = 0; y < static_cast<int32_t>(height); ++y) {
        Rows<double> row(1, width);
        std::copy_n(rows[y], width, row[0]);
        const double* const first = sums.add(row, 0, 32);
        const double* const rest = sums.add(row, 32, results - 32);
        const int32_t top = y - static_cast<int32_t>(cells) + 1;
        if (top < 0) continue;
        for (Tap<double>& tap : taps)  // the lower row of results needs one row more, which the last results don't have
            tap.source = rows[std::min(top + tap.row, static_cast<int32_t>(height) - 1)] + tap.column;
        addUp(taps, 0.3, 0, results, expected[0], expected[1]);
        for (size_t x = 0; x < results; ++x) {
            const double found = x < 32 ? first[x] : rest[x - 32];
            if (std::isnan(expected[0][x])) EXPECT_TRUE(std::isnan(found));
            else EXPECT_EQ(std::bit_cast<uint64_t>(found), std::bit_cast<uint64_t>(expected[0][x])) << top << " " << x;
        }
    }
}

TEST(SquareSums, HasTheBitsOfWindowSums) {
    expectSameBits<3>(false);
    expectSameBits<3>(true);
    expectSameBits<5>(false);
}

}  // namespace
}  // namespace vexa
