/*
 * Checks that names are ruled out only once their folder is listed to its end, and never for a
 * folder that can't be listed.
 */
#include "platform/core/folder_names.h"

#include <gtest/gtest.h>

#include <fstream>

using namespace vexa;

// A network drive takes long for each look-up, and for each thousand names of a large folder.
TEST(FolderNames, AreListedAsFarAsTheLookUpsAreWorth) {
    char pattern[] = "/tmp/vexa-test-XXXXXX";
    const std::string folder = mkdtemp(pattern), gone = folder + "/none";
    std::ofstream(folder + "/Town.tfw") << 1;
    for (const int more : {0, 2000}) {
        for (int i = 0; i < more; ++i) std::ofstream(folder + "/" + std::to_string(i));
        FolderNames names;
        const auto lookUp = [&](int times) {
            for (int i = 0; i < times; ++i) {
                ASSERT_TRUE(names.mayHave(folder + "/town.TFW"));
                ASSERT_TRUE(names.mayHave(gone + "/sea.tfw")) << "what can't be listed may have all";
            }
        };
        EXPECT_TRUE(names.mayHave(folder + "/sea.tfw")) << "nobody has looked yet";
        lookUp(40);
        // Look-ups 31 to 42 list up to 100 names each, so at most 1,200: enough for the folder
        // with one file, but not for the 2,001 names of the second turn.
        EXPECT_EQ(names.mayHave(folder + "/sea.tfw"), more > 0);
        lookUp(40);
        EXPECT_FALSE(names.mayHave(folder + "/sea.tfw"));
    }
    std::filesystem::remove_all(folder);
}
