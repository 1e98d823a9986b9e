/*
 * Checks that the search along a segment ends at the cheapest point of a given price function. A
 * helper plays the caller: it starts a search, evaluates the price at the requested points and
 * hands the prices back until the search is complete. One test uses simple shapes and jumps with
 * known minima, the other stored results.
 */
#include "distance_engine/fastmarch/segment_search.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

namespace vexa::fmm {
namespace {

// Searches a single segment, with 16 evaluations of the price.
SegmentMinimum searchOf(const std::function<double(double)>& price, double& leastSeen) {
    SegmentSearches searches;
    SegmentSearches::Looks t, prices;
    // The count must be even, so the tested price is segment 0 and a fixed one fills segment 1.
    searches.start(2, t);
    int looks = 0;
    leastSeen = std::numeric_limits<double>::infinity();
    do
        for (int l = 0; l < searches.looks(); ++l, ++looks) {
            // Infinite at t = 0 and falling to 1 at the end, so this segment must finish at
            // exactly t = 1.
            prices[2 * l + 1] = 1 / t[2 * l + 1];  // a second segment in the same vector
            prices[2 * l] = price(t[2 * l]);
            leastSeen = std::min(leastSeen, prices[2 * l]);
        }
    while (searches.narrow(prices, t));
    // Eight even samples, then four rounds of two.
    EXPECT_EQ(looks, 16);
    EXPECT_EQ(searches.minimumOf(1).t, 1);
    return searches.minimumOf(0);
}

TEST(SegmentSearch, FindsTheCheapestPoint) {
    constexpr double infinite = std::numeric_limits<double>::infinity();
    const struct {
        const char* what;
        std::function<double(double)> price;
        double t;
    } cases[] = {
        {"a bend", [](double t) { return std::hypot(t - 0.42, 1); }, 0.42},
        {"a valley between samples", [](double t) { return std::abs(t - 0.93); }, 0.93},
        {"falling to the end", [](double t) { return 2 - t; }, 1},
        {"rising from the start", [](double t) { return 2 + t; }, 0},
        {"level", [](double) { return 5; }, 0},
        {"cheapest just before a jump", [=](double t) { return t > 0.6 ? infinite : 3 - t; }, 0.6},
        {"cheapest just after a jump", [=](double t) { return t < 0.3 ? infinite : 3 + t; }, 0.3},
        {"nowhere possible", [=](double) { return infinite; }, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        double least;
        const SegmentMinimum found = searchOf(c.price, least);
        // The answer is a sample, not a computed minimum. With the jump after 0.6, the last two
        // samples are about 0.5626 and 0.5908, and the second is the result.
        EXPECT_NEAR(found.t, c.t, 0.015);
        EXPECT_EQ(found.value, c.price(found.t));
        EXPECT_EQ(found.value, least);
    }
}

// Compares with independently computed results: a way from a cell across a segment whose ends have the values `a` and
// `b`.
TEST(SegmentSearch, FindsWhatWasComputedApart) {
    constexpr double infinite = std::numeric_limits<double>::infinity();
    const auto way = [](double square, double linear, double constant, double a) {
        return [=](double t) { return std::sqrt((square * t + linear) * t + constant) + ((-t) * a + a); };
    };
    // The true minimum is the root of 450 at t = 0.5; the nearest sample is slightly beside it.
    const auto level = way(1800, -1800, 900, 0);
    const struct {
        std::function<double(double)> price;
        double t, value;
    } cases[] = {
        {level, 0.4991181657848324, 21.21323642768471},
        {way(1800, -1800, 900, 10), 0.620811287477954, 25.615536245561113},
        {[=](double t) { return t >= 0.3 && t <= 0.6 ? infinite : level(t); }, 0.6137566137566137, 21.755298685884974},
        {way(1, -0.6, 1.09, 0), 0.2998236331569665, 1.0000000155526316},
        {[](double t) { return (t - 0.4) * (t - 0.4); }, 0.400352733686067, 1.2442105328639527e-07},
    };
    for (const auto& c : cases) {
        double least;
        const SegmentMinimum found = searchOf(c.price, least);
        // Pins the sequence of samples: another fraction or another choice of interval changes t.
        EXPECT_DOUBLE_EQ(found.t, c.t);
        EXPECT_NEAR(found.value / c.value, 1, 1e-12);
    }
}

}  // namespace
}  // namespace vexa::fmm
