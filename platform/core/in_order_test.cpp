/*
 * Runs inOrder with quick, failing and endless parts, to check the order of results, the limit on
 * parts made ahead, and that threads end when their results are no longer wanted.
 */
#include "platform/core/in_order.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <stdexcept>

namespace vexa {
namespace {

TEST(InOrder, ResultsComeInTheirOrderAndFailuresEndIt) {
    for (const size_t threads : {size_t{1}, size_t{7}}) {
        std::vector<size_t> taken;
        std::atomic<size_t> ahead = 0, most = 0;
        const auto make = [&](size_t i) {
            most = std::max<size_t>(most, ++ahead);
            // Part 4 takes 800 microseconds and part 5 none, so later parts are often ready first.
            std::this_thread::sleep_for(std::chrono::microseconds(i % 5 * 200));
            return i * i;
        };
        inOrder(200, threads, make, [&](size_t i, size_t square) {
            --ahead;
            taken.push_back(square);
            ASSERT_EQ(square, i * i);
        });
        EXPECT_EQ(taken.size(), 200u);
        // Up to `threads + 1` parts are begun beyond those taken. One more is counted while its
        // result is on the way to `take`, which lowers `ahead`.
        EXPECT_LE(most, threads + 2);  // results that nobody has taken yet would fill the memory

        const auto fails = [&](size_t i) { return i == 50 ? throw std::runtime_error("made") : i; };
        EXPECT_THROW(inOrder(200, threads, fails, [](size_t, size_t) {}), std::runtime_error);
        EXPECT_THROW(inOrder(
                         200, threads, [](size_t i) { return i; },
                         [](size_t i, size_t) {
                             if (i == 3) throw std::logic_error("taken");
                         }),
                     std::logic_error);
        inOrder(0, threads, fails, [](size_t, size_t) {});
    }
}

// Endless parts stop when their caller fails, however deep in the call stack they run.
TEST(InOrder, LongPartsEndWithWhoWantedThem) {
    const auto endless = [](size_t i) {
        while (i > 0) checkWanted();
        return i;
    };
    // Part 0 ends at once and `take` answers false. The return would wait forever for the other
    // parts if checkWanted() didn't throw in them.
    inOrder(20, 3, endless, [](size_t i, size_t) { return i > 0; });

    std::atomic<bool> stopped = false;
    // Belongs to the test's thread. The inner parts reach it through the `caller` of each inOrder
    // around them.
    const StillWanted asking([&] {
        if (stopped) throw std::domain_error("stopped");
    });
    const auto nested = [&](size_t) {
        inOrder(5, 2, endless, [&](size_t, size_t) { stopped = true; });
        return 0;
    };
    EXPECT_THROW(inOrder(20, 3, nested, [](size_t, int) {}), std::domain_error);
}

}  // namespace
}  // namespace vexa
