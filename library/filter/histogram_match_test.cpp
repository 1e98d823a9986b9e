#include "filter/histogram_match.h"

#include "platform/com/error.h"

#include <gtest/gtest.h>

#include <random>

namespace vexa {
namespace {

CountedValues unitBins(double first, std::vector<double> counts) {
    const double count = static_cast<double>(counts.size());
    return {std::move(counts), first - 0.5, first + count - 0.5};
}

TEST(HistogramMatch, FindsWhereTheWishedDistributionIsAsFar) {
    const auto given = unitBins(0, {1, 1, 1, 1}), wished = unitBins(0, {0, 0, 2, 2});
    EXPECT_EQ(scaledSums(given.counts), (std::vector<double>{64, 128, 192, 255}));
    EXPECT_EQ(matchHistograms(given, wished), (std::vector<int32_t>{2, 2, 3, 3}));
    EXPECT_EQ(matchHistograms(unitBins(0, {3, 0, 4}), unitBins(0, {3, 0, 4})), (std::vector<int32_t>{0, 0, 2}));
    EXPECT_EQ(matchHistograms(unitBins(0, {0, 0}), unitBins(0, {1, 2})), (std::vector<int32_t>{0, 1}));
    // Histograms may begin at any value.
    EXPECT_EQ(matchHistograms(unitBins(1, {1, 1}), unitBins(3, {1, 1})), (std::vector<int32_t>{0, 3, 4, 4, 4}));
    // The count of a wide bin is spread over its values.
    EXPECT_EQ(matchHistograms({{2, 2}, -0.5, 3.5}, wished), (std::vector<int32_t>{2, 2, 3, 3}));
    std::vector<double> wide(256, 256), lower(256);
    std::fill_n(lower.begin(), 128, 512.0);
    const std::vector<int32_t> halved = matchHistograms({wide, -0.5, 65535.5}, {lower, -0.5, 65535.5});
    ASSERT_EQ(halved.size(), 65536U);
    for (size_t value = 0; value < halved.size(); ++value)
        // Cumulative frequencies have 4096 steps.
        ASSERT_NEAR(halved[value], static_cast<double>(value) / 2, 16) << value;
    EXPECT_THROW(matchHistograms(unitBins(1e9, {1}), unitBins(0, {1})), Failure);
    EXPECT_THROW(matchHistograms({}, unitBins(0, {1})), Failure);

    // For any total, the cumulative frequency ends at its greatest value, so that the brightest values are mapped to
    // the brightest.
    std::minstd_rand random(1);
    for (int i = 0; i < 2000; ++i) {
        std::vector<double> counts(i % 2 ? 255 : 256);
        for (double& count : counts) count = static_cast<double>(random() % 100000);
        ASSERT_EQ(scaledSums(counts).back(), i % 2 ? 255 : 4095);
    }
}

}  // namespace
}  // namespace vexa
