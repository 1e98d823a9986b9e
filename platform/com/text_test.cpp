/*
 * Tests the natural order of names and the refusal of row ids beyond 32 bits.
 */
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/com/error.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace vexa {
namespace {

TEST(Text, SortsAsPeopleDo) {
    const std::vector<std::string> sorted{"", "7", "07b", "10", "a", "IMG2.tif", "img02.tiff", "img10", "img10a", "z"};
    // Compares every pair in both directions and each text with itself, so an order that only
    // holds between neighbours fails too.
    for (size_t i = 0; i < sorted.size(); ++i)
        for (size_t j = 0; j < sorted.size(); ++j)
            EXPECT_EQ(NaturalLess()(sorted[i], sorted[j]), i < j) << sorted[i] << " and " << sorted[j];
    EXPECT_NE(naturalOrder("a01", "a1"), std::strong_ordering::equal);
}

TEST(Numbers, RowIdsThatNeedMoreThan32BitsAreRefused) {
    EXPECT_EQ(in32Bits(-2147483648), INT32_MIN);
    try {
        in32Bits(2147483648);
        // Reached only if nothing was thrown, which would otherwise pass unnoticed.
        FAIL();
    } catch (const Failure& failure) {
        EXPECT_EQ(failure.code(), E_NOT_IN_32_BITS);
        EXPECT_EQ(failure.text(), "The row id 2147483648 needs more than 32 bits.");
    }
}

}  // namespace
}  // namespace vexa
