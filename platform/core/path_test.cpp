/*
 * Checks the path functions against tables of inputs and expected texts, with both kinds of
 * separators, URLs and "/vsi" names. Only the test with symbolic links needs real folders, which
 * it makes in a scratch folder.
 */
#include "platform/core/path.h"

#include "platform/core/file.h"
#include "platform/core/scratch.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace vexa {
namespace {

TEST(Path, SplitsJoinsAndNames) {
    const struct {
        const char *path, *folder, *name, *stem, *extension;
    } cases[] = {
        {"/data/Scene.TIF", "/data", "Scene.TIF", "Scene", ".TIF"},
        {"C:\\data\\a.b\\dem", "C:/data/a.b", "dem", "dem", ""},
        {"a\\b/c.aux.xml", "a/b", "c.aux.xml", "c.aux", ".xml"},
        {"/a", "/", "a", "a", ""},
        {"dem", "", "dem", "dem", ""},
        {".hidden", "", ".hidden", ".hidden", ""},
        {"x/..", "x", "..", "..", ""},
        {"/vsizip/a.zip/b\\c.tif", "", "/vsizip/a.zip/b\\c.tif", "c", ".tif"},
        {"https://host/a.tif?key=x/y.z", "", "https://host/a.tif?key=x/y.z", "a", ".tif"},
        {"", "", "", "", ""},
    };
    for (const auto& c : cases) {
        const PathParts parts = splitPath(c.path);
        EXPECT_EQ(parts.folder, c.folder) << c.path;
        EXPECT_EQ(parts.name, c.name) << c.path;
        EXPECT_EQ(stemOf(c.path), c.stem) << c.path;
        EXPECT_EQ(extensionOf(c.path), c.extension) << c.path;
        // Joining the parts must give the path back. That holds for whole names too, whose folder
        // is empty.
        EXPECT_EQ(joinPath(parts.folder, parts.name), normalPath(c.path));
    }
    // Kept out of the table because joining gives "a/b", not the doubled separators of the input.
    EXPECT_EQ(splitPath("a//b//").folder, "a");
    EXPECT_EQ(splitPath("a//b//").name, "b");
    EXPECT_EQ(splitPath("/").folder, "/");
}

TEST(Path, JoinsOnlyWhatLiesInTheFolder) {
    EXPECT_EQ(joinPath("/data\\", "sub\\a.tif"), "/data/sub/a.tif");
    EXPECT_EQ(joinPath("/data", "/other/a.tif"), "/other/a.tif");
    EXPECT_EQ(joinPath("/data", "s3://bucket/a"), "s3://bucket/a");
    // A "/vsi" name can still serve as the folder; joinPath asks only whether the second name is
    // whole.
    EXPECT_EQ(joinPath("/vsis3/bucket", "a.tif"), "/vsis3/bucket/a.tif");
    EXPECT_EQ(joinPath("/data", ""), "/data/");
}

TEST(Path, NamesOfOthersStayInTheFolder) {
    EXPECT_EQ(joinInside("/data", "sub\\a..b.tif"), "/data/sub/a..b.tif");
    // "a\\.. " ends with a blank, which must not hide the "..".
    for (const char* outside : {"", "/a", "\\a", "..", "a/../../b", "a\\.. ", "s3://bucket/a", "/vsimem/a"})
        EXPECT_THROW(joinInside("/data", outside), std::exception) << outside;
}

// The system resolves "link/.." to the folder above the link's target, not to the folder that holds the link.
TEST(Path, AboveALinkLiesWhatIsAboveItsFolder) {
    ScratchFileHelper scratch;
    // Were the scratch folder itself reached through a link, absolutePath would answer with its
    // real path and the expected texts wouldn't match.
    const std::string folder = std::filesystem::canonical(scratch.makeFolder("path test"));
    makeFolders(folder + "/far/away/data");
    std::filesystem::create_symlink(folder + "/far/away", folder + "/link");
    // In the second case the real folder and the one from the text are the same, so "/link" stays
    // in the result. In the last one the folder doesn't exist, and ".." is resolved as text.
    const std::pair<const char*, const char*> cases[] = {{"/link/../a.tif", "/far/a.tif"},
                                                         {"/link/data/../a.tif", "/link/a.tif"},
                                                         {"/far/../link/..", "/far"},
                                                         {"/link/./a..tif/", "/link/a..tif"},
                                                         {"/missing/../a.tif", "/a.tif"}};
    for (const auto& [given, found] : cases) EXPECT_EQ(absolutePath(folder + given), folder + found) << given;
}

TEST(Path, ChangesExtensions) {
    EXPECT_TRUE(hasExtension("a.TIF", ".tif"));
    EXPECT_FALSE(hasExtension("a.tiff", ".tif"));
    // The dot belongs to the folder "a.b", so nothing is replaced and the extension is appended.
    EXPECT_EQ(withExtension("a.b\\c", "prj"), "a.b/c.prj");
    EXPECT_EQ(withExtension("c.tif", ".aux.xml"), "c.aux.xml");
    EXPECT_EQ(withExtension("c.tif", ""), "c");
    EXPECT_EQ(withExtension("https://host/a.tif?key=x.y", "ovr"), "https://host/a.ovr?key=x.y");
}

TEST(Path, FitsFilters) {
    // The blank after ';' is trimmed, or the second pattern would begin with it.
    EXPECT_TRUE(matchesFilter("a.TIF", "*.tif; *.img"));
    EXPECT_TRUE(matchesFilter("b.img", "*.tif;*.img"));
    EXPECT_TRUE(matchesFilter("anything", ""));
    EXPECT_FALSE(matchesFilter("a.tiff", "*.tif;*.img"));
}

TEST(Lists, SplitAtAnyDelimiter) {
    EXPECT_EQ(splitList(" 1, 2;;3 ,", ",;"), (std::vector<std::string>{"1", "2", "3"}));
    EXPECT_EQ(splitList("12  0 255", " "), (std::vector<std::string>{"12", "0", "255"}));
    // An item of blanks alone is dropped like an empty one.
    EXPECT_TRUE(splitList(" ", ",").empty());
}

}  // namespace
}  // namespace vexa
