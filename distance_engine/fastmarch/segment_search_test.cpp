#include "distance_engine/fastmarch/segment_search.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

namespace vexa::fmm {
namespace {

SegmentMinimum searchOf(const std::function<double(double)>& price, double* leastSeen = nullptr) {
    double least = std::numeric_limits<double>::infinity();
    const auto look = [&](double t) {
        const double value = price(t);
        least = std::min(least, value);
        return value;
    };
    std::array<double, SegmentSearch::samples> prices;
    for (int i = 0; i < SegmentSearch::samples; ++i)
        prices[i] = look(SegmentSearch::sample(i));
    SegmentSearch search(prices);
    for (int round = 0; round < SegmentSearch::rounds; ++round) {
        const double first = look(search.first()), second = look(search.second());
        search.narrow(first, second);
    }
    if (leastSeen)
        *leastSeen = least;
    return search.best();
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
        const SegmentMinimum found = searchOf(c.price, &least);
        EXPECT_NEAR(found.t, c.t, 0.015);
        EXPECT_EQ(found.value, c.price(found.t));
        EXPECT_EQ(found.value, least);
    }
}

}  // namespace
}  // namespace vexa::fmm
