#include "platform/core/usable_memory.h"

#include <gtest/gtest.h>

#include <sys/resource.h>

namespace vexa {
namespace {

TEST(UsableMemory, is_no_more_than_the_process_may_have) {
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

}  // namespace
}  // namespace vexa
