/*
 * Checks the running sums, histograms and covariances of BandStatistics against small samples
 * worked out by hand and against the same values added in one go. Each test follows the life of
 * such an object: a histogram is defined before the first value, values are added or parts merged
 * as counts and sums, and finishing turns them into mean, deviation and shares. Tests of merging
 * compare histograms exactly, because counts don't depend on the order of addition, but means and
 * deviations only within a tolerance. Random generators have fixed seeds, so each run sees the
 * same values.
 */
#include "statistics/band_statistics.h"

#include "platform/com/error.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <random>

namespace vexa {
namespace {

using Bins = std::vector<double>;

// Returns unfinished sums, so that a test can still merge, resume or finish them. Without a width
// no histogram is defined.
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

    // NaN isn't counted. The squared distances from 2.5 add up to 5 and are divided by 4 - 1.
    BandStatistics four = of({1, 2, std::nan(""), 3, 4});
    four.finish();
    four.finish();  // a second call has no effect
    EXPECT_EQ(four.mean, 2.5);
    EXPECT_DOUBLE_EQ(four.deviation, std::sqrt(5.0 / 3));
    EXPECT_EQ(four.sampleCount, 4);
    EXPECT_FALSE(four.median()) << "without a histogram";

    BandStatistics one = of({7});
    one.finish();
    EXPECT_EQ(one.deviation, 0);

    // The weights add up to 4 and the weighted values to 8, so the mean is 2. The squared
    // distances are 3 * 1 + 1 * 9 = 12, and 12 / (4 - 1) gives a variance of 4.
    BandStatistics weighted;
    weighted.add(1, 3);
    weighted.add(5, 1);
    weighted.add(9, 0);  // extends the range, but has no weight
    weighted.finish();
    EXPECT_EQ(weighted.mean, 2);
    EXPECT_DOUBLE_EQ(weighted.deviation, 2);
    EXPECT_EQ(weighted.running.maximum, 9);
}

TEST(BandStatistics, FindWhatIsCommon) {
    // Finishing drops the empty bins above 7 and divides the counts by 4. The shares add up to 0.5
    // and then 0.75, so the 75th percentile is reached in bin 1.
    BandStatistics whole = of({0, 0, 1, 7}, 1);
    whole.finish();
    EXPECT_EQ(whole.limitMax, 7);
    EXPECT_EQ(whole.bins, (Bins{0.5, 0.25, 0, 0, 0, 0, 0, 0.25}));
    EXPECT_EQ(whole.majority(), 0);
    EXPECT_EQ(whole.minority(), std::nullopt) << "1 and 7 are equally rare";
    EXPECT_EQ(whole.median(), 0);
    EXPECT_EQ(whole.percentile(75), 1);
    EXPECT_EQ(whole.percentile(200), std::nullopt);
    for (const std::vector<double>& values : {std::vector<double>{7}, {3, 7, 9}, {7, 7}}) {
        BandStatistics few;  // empty bins at the beginning must be skipped
        few.defineHistogram(256, 1, 0, 255);
        for (const double value : values) few.add(value);
        few.finish();
        EXPECT_EQ(few.median(), 7);
        EXPECT_EQ(few.percentile(0), values[0]);
    }

    BandStatistics each;
    each.defineHistogram(49, 1, 0, 48);
    for (int i = 0; i < 49; ++i) each.add(i);
    each.finish();
    EXPECT_EQ(each.majority(), std::nullopt);
    // Each bin holds 1/49, and the tiny excess over an exact share must not push the result into
    // the next bin, not even just above 100 percent.
    for (int i = 1; i <= 49; ++i) EXPECT_EQ(each.percentile(i * 100.0 / 49 + 1e-9), i - 1);
}

TEST(BandStatistics, GiveUpAHistogramThatMissesValues) {
    // 256 lies past the last of 256 bins that start at 0. The histogram is given up, but the value
    // still counts for the moments.
    BandStatistics some = of({3, 256, 4}, 1);
    EXPECT_FALSE(some.hasHistogram());
    some.finish();
    EXPECT_EQ(some.sampleCount, 3);
    some.reset();
    // 256 bins have to reach 510, so each is 2 wide and 510 falls into bin 255.
    some.defineHistogramOver(0, 510);
    EXPECT_FALSE(some.running.weight > 0);
    some.add(510);
    EXPECT_EQ(some.bins[255], 1);
    some = of({3, INFINITY, -INFINITY, 4}, 1);
    EXPECT_EQ(some.running.maximum, 4) << "what isn't finite counts for nothing";
    EXPECT_TRUE(some.hasHistogram());
}

// Parts of a raster with values in different ranges, as they are read in blocks.
TEST(BandStatistics, OfPartsMakeThoseOfTheWhole) {
    std::minstd_rand random(5);
    const auto between = [&](double low, double high) { return low + (high - low) * double(random() % 10000) / 1e4; };
    struct {
        double width, low, high, from, to;
    } ranges[] = {
        {1, 0, 255, 0, 255},        // the same range in both
        {1, 300, 555, 300, 555},    // separate ranges
        {100, 0, 25500, 150, 900},  // wide bins that begin below the values
    };
    for (const auto& range : ranges) {
        BandStatistics parts[2], whole;
        parts[0].defineHistogram(256, 1, 0, 255);
        parts[1].defineHistogram(256, range.width, range.low, range.high);
        for (BandStatistics* all : {&parts[0], &parts[1], &whole}) all->covariances.resize(2);
        for (int i = 0; i < 1000; ++i) {
            const bool second = i % 3 == 0;
            // Whole numbers, so that bins of width 1 hold one value each.
            const double value = std::floor(second ? between(range.from, range.to) : between(150, 250));
            const double other = value * 0.5 + between(-20, 20);
            for (BandStatistics* all : {&parts[second], &whole}) {
                all->add(value);
                all->covariances[0].add(value, value);
                all->covariances[1].add(value, other);
            }
        }
        // Starts without values and takes over the two covariances of its first part.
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
        // The covariance of a band with itself is its variance.
        EXPECT_NEAR(merged.covariances[0].value, whole.deviation * whole.deviation, 1e-7);
        EXPECT_NEAR(merged.covariances[1].value, whole.covariances[1].value, 1e-7);
    }

    // Both hold a value already but differ in their number of covariances, so they can't be
    // combined.
    BandStatistics without = of({1}), with = of({2});
    with.covariances.resize(1);
    EXPECT_THROW(without.merge(with), Failure);
}

TEST(BandStatistics, GetFineBinsAlsoAfterAFlatPart) {
    BandStatistics flat, rest, merged;
    // A range of one value says nothing about a useful bin width. The merged histogram must be
    // fine enough to keep 0, 0.25 and 0.75 in separate bins.
    flat.defineHistogramOver(0, 0);
    flat.add(0);
    rest.defineHistogramOver(0.25, 0.75);
    rest.add(0.25);
    rest.add(0.75);
    merged.merge(flat);
    merged.merge(rest);
    EXPECT_LT(merged.resolution, 0.01);
    EXPECT_EQ(std::count(merged.bins.begin(), merged.bins.end(), 1.0), 3);
}

// The histogram doesn't depend on how a raster is divided into blocks.
TEST(BandStatistics, CombineWithoutALossInAnyBlocks) {
    std::minstd_rand random(7);
    // Two of these draw from the shared generator, so the values are produced once and then reused
    // for each division into blocks.
    const std::function<double(int)> kinds[] = {
        [](int i) { return i; },                                        // a ramp
        [&](int) { return std::floor(double(random() % 900) - 450); },  // noise
        [&](int) { return double(random() % 100000) / 3e4 - 1; },       // fractions
        [](int i) { return i % 4000 < 3990 ? 5 : 1e6 + i; },            // outliers at the end
        [](int i) { return i < 9000 ? 0.37 : 0.25 + i * 1e-7; },        // constant at the beginning
    };
    for (const auto& kind : kinds) {
        std::vector<double> values;
        for (int i = 0; i < 12000; ++i) values.push_back(kind(i));
        const bool whole = std::all_of(values.begin(), values.end(), [](double v) { return v == std::floor(v); });
        // Gives each block a histogram that fits only its own minimum and maximum, as if the rest
        // were unknown.
        const auto ofRange = [&](size_t first, size_t end) {
            BandStatistics part;
            const auto [low, high] = std::minmax_element(values.begin() + first, values.begin() + end);
            part.hasFractions = !whole;
            part.defineHistogramOver(*low, *high, whole ? 1 : 0);
            for (size_t i = first; i < end; ++i) part.add(values[i]);
            return part;
        };
        const BandStatistics all = ofRange(0, values.size());
        std::vector<double> sorted = values;
        std::sort(sorted.begin(), sorted.end());
        // The 6000th of 12000 sorted values is the first to reach half, and a histogram can place
        // it only within one bin.
        EXPECT_NEAR(*all.finished().median(), sorted[sorted.size() / 2 - 1], all.resolution);
        // 7 leaves a last block of 2 values and 11999 one of a single value, while 16 and 1000
        // divide 12000 evenly.
        for (const size_t length : {7, 16, 1000, 11999}) {
            BandStatistics merged;
            for (size_t first = 0; first < values.size(); first += length)
                merged.merge(ofRange(first, std::min(first + length, values.size())));
            EXPECT_EQ(merged.resolution, all.resolution);
            EXPECT_EQ(merged.limitMin, all.limitMin);
            EXPECT_EQ(merged.bins, all.bins);
            EXPECT_NEAR(merged.finished().deviation, all.finished().deviation, 1e-9 * all.finished().deviation);
        }
    }
}

TEST(BandStatistics, GoOnWhereTheyWereFinished) {
    BandStatistics half = of({0, 0, 1, 7}, 1), whole = of({0, 0, 1, 7, 3, 7}, 1);
    // Copied before finishing, because resume needs the moments to go on from. The shares 0.5 and
    // 0.25 must act as counts of 2 and 1 again before 3 and 7 are added, and both of these fit
    // into the bins 0 to 7 that finishing left.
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
