#include "platform/com/attach.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// A program that contains this library's classes may attach them to the platform a second time.
TEST(Attached, MoreThanOnceIsNoLoop) {
    const Attached again;
    const Guid unknown{"5C0DE5A1-0000-4000-8000-0000000000FF"};
    void* nothing = nullptr;
    EXPECT_EQ(JxCreateInstance(unknown, nullptr, 23, IUnknown::iid, &nothing), REGDB_E_CLASSNOTREG);
}

}  // namespace
}  // namespace vexa
