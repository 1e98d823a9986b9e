/*
 * Checks the search for the cheapest point of a segment against price functions with bends, jumps,
 * level ground and no finite value. Each case runs beside a second segment with a known answer, so
 * mixed-up slots would show.
 */
#include "distance_engine/fastmarch/segment_search.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

namespace vexa::fmm {
namespace {

/// Searches one segment; the price is asked for 16 times.
SegmentMinimum searchOf(const std::function<double(double)>& price, double& leastSeen) {
    SegmentSearches searches;
    SegmentSearches::Looks t, prices;
    // Fills t with the first points to look at; each narrow() call then takes their prices and
    // supplies the next points until it returns false.
    searches.start(2, t);
    int looks = 0;
    // Stays infinite when no price is finite, so the last check also holds for that case.
    leastSeen = std::numeric_limits<double>::infinity();
    do
        for (int l = 0; l < searches.looks(); ++l, ++looks) {
            // Look l of segment s lies at 2 * l + s. This price falls towards t = 1, where the
            // best point must end up exactly.
            prices[2 * l + 1] = 1 / t[2 * l + 1];  // another segment beside it
            prices[2 * l] = price(t[2 * l]);
            leastSeen = std::min(leastSeen, prices[2 * l]);
        }
    while (searches.narrow(prices, t));
    EXPECT_EQ(looks, 16);
    EXPECT_EQ(searches.best(1).t, 1);
    return searches.best(0);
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
        EXPECT_NEAR(found.t, c.t, 0.015);
        // Exact equality is right: the result must be a point that was really priced, not an
        // estimate between points.
        EXPECT_EQ(found.value, c.price(found.t));
        EXPECT_EQ(found.value, least);
    }
}

}  // namespace
}  // namespace vexa::fmm
