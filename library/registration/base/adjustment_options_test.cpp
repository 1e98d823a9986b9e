/*
 * Checks how a text of options is split into names and values, how single values are read back,
 * and which of them go on to the engine in which order.
 */
#include "registration/base/adjustment_options.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

TEST(AdjustmentOptions, AreReadByNameAndHandedOn) {
    AdjustmentOptions options("bpf=TRUE;_bao=/tmp/a=b.bao;Camera=1;x=1&y=2;lost;camera=7;maxResidual=2.5m");
    // Names match in any letter case, but values don't.
    EXPECT_FALSE(options.is("bpf", "true"));
    EXPECT_EQ(options.text("_BAO"), "/tmp/a=b.bao");
    // The first of two entries with one name counts, so this is 1 and not 7.
    EXPECT_EQ(options.number("camera", 5), 1);
    EXPECT_EQ(options.number("maxresidual", 5), 2.5);
    EXPECT_EQ(options.number("lost", 5), 5);
    EXPECT_EQ(options.text("x"), "1&y=2");
    options.add("batch", "true");
    const std::vector<std::pair<std::string, std::string>> handedOn{
        {"bpf", "TRUE"}, {"Camera", "1"}, {"x", "1"}, {"y", "2"}, {"maxResidual", "2.5m"}, {"batch", "true"}};
    EXPECT_EQ(options.forEngine(), handedOn);
    AdjustmentOptions empty;
    empty.add("a", "");
    EXPECT_EQ(empty.text(), "a=");
    EXPECT_TRUE(empty.has("A") && AdjustmentOptions().forEngine().empty());

    EXPECT_TRUE(isAdjustmentKind("x/RPC_1", "RPC") && isAdjustmentKind("Framework", "Frame"));
    EXPECT_FALSE(isAdjustmentKind("RPC/x", "RPC") || isAdjustmentKind("frame", "Frame"));
}

}  // namespace
}  // namespace vexa
