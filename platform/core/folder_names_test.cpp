#include "platform/core/folder_names.h"

#include <gtest/gtest.h>

#include <fstream>

using namespace vexa;

TEST(FolderNames, AreListedOnceManyAreAskedFor) {
    char pattern[] = "/tmp/vexa-test-XXXXXX";
    const std::string folder = mkdtemp(pattern), gone = folder + "/none";
    std::ofstream(folder + "/Town.tfw") << 1;
    FolderNames names;
    EXPECT_TRUE(names.mayHave(folder + "/sea.tfw")) << "nobody has looked yet";
    for (int i = 0; i < 2000; ++i) {
        ASSERT_TRUE(names.mayHave(folder + "/town.TFW"));
        ASSERT_TRUE(names.mayHave(gone + "/sea.tfw")) << "what can't be listed may have all";
    }
    EXPECT_FALSE(names.mayHave(folder + "/sea.tfw"));
    std::filesystem::remove_all(folder);
}
