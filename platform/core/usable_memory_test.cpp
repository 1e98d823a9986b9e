#include "platform/core/usable_memory.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include <sys/resource.h>

namespace vexa {
namespace {

TEST(UsableMemory, Is_no_more_than_the_process_may_have) {
    rlimit before{};
    ASSERT_EQ(getrlimit(RLIMIT_AS, &before), 0);
    const int64_t whole = usableMemory(), half = whole / 2;
    rlimit less = before;
    less.rlim_cur = static_cast<rlim_t>(half);
    ASSERT_EQ(setrlimit(RLIMIT_AS, &less), 0);
    const int64_t limited = usableMemory();
    ASSERT_EQ(setrlimit(RLIMIT_AS, &before), 0);
    EXPECT_GT(whole, 0);
    EXPECT_EQ(limited, half);
}

TEST(UsableMemory, IsSharedByAllJobsOfAProcess) {
    constexpr int64_t all = INT64_MAX;
    const int64_t free = freeMemory();
    ASSERT_GT(free, 0);
    EXPECT_LE(free, usableMemory());
    const MemoryShare small(1000);
    EXPECT_EQ(small.bytes(), 1000);
    int64_t alone = 0;
    {
        const MemoryShare first(all), second(all), third(all);
        alone = first.bytes();
        EXPECT_GT(third.bytes(), 0);
        EXPECT_GT(second.bytes(), third.bytes());
        // Other processes may have freed memory meanwhile.
        EXPECT_LT(first.bytes() + second.bytes() + third.bytes(), free * 6 / 10);
    }
    EXPECT_GT(MemoryShare::nextSize(), alone * 9 / 10);
}

TEST(UsableMemory, IsWaitedForByThreadsThatNeedMuch) {
    std::atomic<int> atWork = 0, most = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            const MemoryTurn turn(usableMemory());
            if (const int now = ++atWork; now > most) most = now;
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            --atWork;
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(most, 1);
    const MemoryTurn one(1), other(1);  // two small turns at once, or this test would never end
}

}  // namespace
}  // namespace vexa
