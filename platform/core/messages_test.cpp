/*
 * Checks that texts are found by number or result code, and that values reach their places
 * unchanged.
 */
#include "platform/core/messages.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

TEST(Messages, AreFoundByNumber) {
    EXPECT_STREQ(messageText(600), "The user does not have permission to execute the operation.");
    EXPECT_STREQ(messageText(1120), "to learn more about the Quality Checks");
    // Numbers between 600 and 1120 may be unused, as 603 is.
    for (const int32_t none : {-1, 0, 599, 603, 1121}) EXPECT_STREQ(messageText(none), "");
    EXPECT_STREQ(errorMessage(E_INVALID_PIXEL_TYPE), "The pixel type is not valid.");
    EXPECT_STREQ(errorMessage(E_FAIL), "");
}

TEST(Messages, TakeValuesAsTheyAre) {
    EXPECT_EQ(messageText(1063, {"2", "7"}), "Failed to open raster: 2 of 7.");
    EXPECT_EQ(messageText(768, {"50% depth", "3"}), "After filtering for 50% depth, 3 depressions are left.");
    // The value itself looks like two places; it must come out whole, so what was filled in isn't
    // searched again.
    EXPECT_EQ(messageText(742, {"%s%1"}), "Missing LAS tile: '%s%1'.");
    EXPECT_EQ(messageText(739, {"12"}), "Invalid raster rataset (Null) at ImageID = 12.");
    // A place without a value becomes empty, which leaves two spaces.
    EXPECT_EQ(messageText(762, {}), "Found  depressions.");
    EXPECT_EQ(messageText(10821, {"node 3"}), "The work data can't be created on the computer node 3.");

    const std::string_view values[] = {"3", "9"};
    const auto filled = [&](std::string_view text) { return filledText(text, values); };
    EXPECT_EQ(filled("Found %1!"), "Found 3!");
    // The "!" after "%1" opens no format here and stays, while "!ld!" goes away with its number.
    EXPECT_EQ(filled("Found %1! Of %2!ld!"), "Found 3! Of 9");
    EXPECT_EQ(filled("At %l"), "At 3");
    EXPECT_EQ(filled("50% of %s%%, %d: 2%"), "50% of 3%, 9: 2%");
}

}  // namespace
}  // namespace vexa
