#include "statistics/band_statistics.h"

#include "platform/com/error.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <random>

namespace vexa {
namespace {

using Bins = std::vector<double>;

BandStatistics of(std::initializer_list<double> values, double width = 0, double low = 0, double high = 255) {
    BandStatistics all;
    if (width > 0) all.defineHistogram(256, width, low, high);
    for (const double value : values) all.add(value);
    return all;
}

TEST(BandStatistics, DescribeASample) {
    BandStatistics none;
    none.finish();
    EXPECT_FALSE(none.isValid());

    BandStatistics four = of({1, 2, std::nan(""), 3, 4});
    four.finish();
    four.finish();  // there is nothing more to finish
    EXPECT_EQ(four.mean, 2.5);
    EXPECT_DOUBLE_EQ(four.deviation, std::sqrt(5.0 / 3));
    EXPECT_EQ(four.sampleCount, 4);
    EXPECT_FALSE(four.median()) << "without a histogram";

    BandStatistics one = of({7});
    one.finish();
    EXPECT_EQ(one.deviation, 0);

    BandStatistics weighted;
    weighted.add(1, 3);
    weighted.add(5, 1);
    weighted.add(9, 0);  // in sight, but without weight
    weighted.finish();
    EXPECT_EQ(weighted.mean, 2);
    EXPECT_DOUBLE_EQ(weighted.deviation, 2);
    EXPECT_EQ(weighted.running.maximum, 9);
}

TEST(BandStatistics, FindWhatIsCommon) {
    BandStatistics whole = of({0, 0, 1, 7}, 1);
    whole.finish();
    EXPECT_EQ(whole.limitMax, 7);
    EXPECT_EQ(whole.bins, (Bins{0.5, 0.25, 0, 0, 0, 0, 0, 0.25}));
    EXPECT_EQ(whole.majority(), 0);
    EXPECT_EQ(whole.minority(), std::nullopt) << "1 and 7 are equally rare";
    EXPECT_EQ(whole.median(), 0);
    EXPECT_EQ(whole.percentile(75), 1);
    EXPECT_EQ(whole.percentile(200), std::nullopt);

    BandStatistics each;
    each.defineHistogram(49, 1, 0, 48);
    for (int i = 0; i < 49; ++i) each.add(i);
    each.finish();
    EXPECT_EQ(each.majority(), std::nullopt);
    for (int i = 1; i <= 49; ++i) EXPECT_EQ(each.percentile(i * 100.0 / 49 + 1e-9), i - 1);
}

TEST(BandStatistics, GiveUpAHistogramThatMissesValues) {
    BandStatistics some = of({3, 256, 4}, 1);
    EXPECT_FALSE(some.hasHistogram());
    some.finish();
    EXPECT_EQ(some.sampleCount, 3);
    some.reset();
    some.defineHistogramOver(0, 510);
    EXPECT_FALSE(some.running.weight > 0);
    some.add(510);
    EXPECT_EQ(some.bins[255], 1);
}

// Parts of a raster whose values lie in different ranges, as they are read in blocks.
TEST(BandStatistics, OfPartsMakeThoseOfTheWhole) {
    std::minstd_rand random(5);
    const auto between = [&](double low, double high) { return low + (high - low) * double(random() % 10000) / 1e4; };
    struct {
        double width, low, high, from, to;
    } ranges[] = {
        {1, 0, 255, 0, 255},        // one range for both
        {1, 300, 555, 300, 555},    // apart
        {100, 0, 25500, 150, 900},  // coarse bins that begin below their values
    };
    for (const auto& range : ranges) {
        BandStatistics parts[2], whole;
        parts[0].defineHistogram(256, 1, 0, 255);
        parts[1].defineHistogram(256, range.width, range.low, range.high);
        for (BandStatistics* all : {&parts[0], &parts[1], &whole}) all->covariances.resize(2);
        for (int i = 0; i < 1000; ++i) {
            const bool second = i % 3 == 0;
            const double value = std::floor(second ? between(range.from, range.to) : between(150, 250));
            const double other = value * 0.5 + between(-20, 20);
            for (BandStatistics* all : {&parts[second], &whole}) {
                all->add(value);
                all->covariances[0].add(value, value);
                all->covariances[1].add(value, other);
            }
        }
        BandStatistics merged;
        merged.merge(parts[0]);
        merged.merge(parts[1]);
        const double counted = std::accumulate(merged.bins.begin(), merged.bins.end(), 0.0);
        EXPECT_EQ(counted, 1000) << "no value gets lost";
        merged = merged.finished();
        whole = whole.finished();
        EXPECT_NEAR(merged.mean, whole.mean, 1e-9);
        EXPECT_NEAR(merged.deviation, whole.deviation, 1e-9);
        EXPECT_EQ(merged.running.minimum, whole.running.minimum);
        EXPECT_EQ(merged.running.maximum, whole.running.maximum);
        ASSERT_EQ(merged.covariances.size(), 2u);
        EXPECT_NEAR(merged.covariances[0].value, whole.deviation * whole.deviation, 1e-7);
        EXPECT_NEAR(merged.covariances[1].value, whole.covariances[1].value, 1e-7);
    }

    BandStatistics without = of({1}), with = of({2});
    with.covariances.resize(1);
    EXPECT_THROW(without.merge(with), Failure);
}

TEST(BandStatistics, GetFineBinsAlsoAfterAFlatPart) {
    BandStatistics flat, rest, merged;
    flat.defineHistogramOver(0, 0);
    flat.add(0);
    rest.defineHistogramOver(0.25, 0.75);
    rest.add(0.25);
    rest.add(0.75);
    merged.merge(flat);
    merged.merge(rest);
    EXPECT_EQ(merged.bins.size(), 256u);
    EXPECT_EQ(merged.bins.front(), 1);
    EXPECT_EQ(merged.bins.back(), 1);
}

TEST(BandStatistics, GoOnWhereTheyWereFinished) {
    BandStatistics half = of({0, 0, 1, 7}, 1), whole = of({0, 0, 1, 7, 3, 7}, 1);
    const Moments made = half.running;
    half.finish();
    half.resume(made);
    half.add(3);
    half.add(7);
    half.finish();
    whole.finish();
    EXPECT_EQ(half.bins, whole.bins);
    EXPECT_EQ(half.mean, whole.mean);
    EXPECT_EQ(half.deviation, whole.deviation);
}

}  // namespace
}  // namespace vexa
