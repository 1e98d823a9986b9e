/*
 * Checks the file functions against a disk folder, GDAL's memory files and a simulated store. One
 * sequence of writing, reading, listing, copying, cancelling and removing runs on the first two,
 * which take different branches in the code but must give the same results. The store serves to
 * test a write that fails.
 */
#include "platform/raster_store/files.h"

#include "platform/com/error.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/test_store.h"

#include <algorithm>

using namespace vexa;

namespace {

std::vector<std::string> namesIn(const std::string& folder, bool withFolders) {
    std::vector<std::string> names;
    // Gives "deep/" for a folder and "a:5" for a file of 5 bytes.
    for (const files::Entry& entry : files::list(folder, withFolders))
        names.push_back(entry.name + (entry.facts.isFolder ? "/" : ":" + std::to_string(entry.facts.size)));
    // The order of a listing isn't promised, so the names are sorted before they are compared.
    std::ranges::sort(names);
    return names;
}

}  // namespace

class FilesTest : public TestFolder {};

TEST_F(FilesTest, ServeTheDiskAndVirtualFilesAlike) {
    // Has 12,888,890 bytes, more than the 8 MiB piece of a copy, so that copying and reading need
    // several steps.
    const std::string large = [] {
        std::string text;
        for (int i = 0; i < 2'000'000; ++i) text += std::to_string(i);
        return text;
    }();
    for (const std::string& root : {path("disk"), std::string("/vsimem/files_test")}) {
        SCOPED_TRACE(root);
        EXPECT_FALSE(files::exists(root));
        EXPECT_THROW(files::read(root + "/a"), Failure);
        files::makeFolder(root + "/deep");
        files::write(root + "/a", "old");
        files::write(root + "/a", "first");
        files::write(root + "/deep/b", large);
        EXPECT_EQ(files::read(root + "/a"), "first");
        EXPECT_EQ(files::read(root + "/a", 3, 100), "st");
        EXPECT_EQ(files::read(root + "/deep/b"), large);
        EXPECT_EQ(files::facts(root + "/deep/b")->size, large.size());
        EXPECT_TRUE(files::facts(root + "/deep")->isFolder);
        EXPECT_EQ(namesIn(root, false), (std::vector<std::string>{"a:5", "deep/"}));

        const std::string other = root + "_copy";
        double last = 0;
        // Returns false if the progress ever falls, which would cancel the copy and fail the test.
        // The comma stores the new value and yields true.
        files::copy(root, other, [&](double done) { return done >= last && (last = done, true); });
        EXPECT_EQ(last, 1);
        EXPECT_EQ(namesIn(other, true),
                  (std::vector<std::string>{"a:5", "deep/", "deep/b:" + std::to_string(large.size())}));
        EXPECT_EQ(files::read(other + "/deep/b"), large);
        // Cancels after the first piece, when part of the file is already written.
        EXPECT_THROW(files::copy(root + "/deep/b", root + "/c", [](double) { return false; }), Failure);
        EXPECT_FALSE(files::exists(root + "/c"));
        for (const std::string& folder : {root, other}) files::remove(folder);
        // Removing what is already gone must not raise an error.
        files::remove(root);
        EXPECT_FALSE(files::exists(root) || files::exists(other));
    }
    EXPECT_EQ(files::gdalName("s3://bucket/a.tif"), "/vsis3/bucket/a.tif");
    EXPECT_EQ(listing(), std::set<std::string>());
}

TEST_F(FilesTest, StayInAStoreThatTakesNoNewOnes) {
    TestStore store;
    store.files["a"] = "old";
    store.isFull = true;
    EXPECT_THROW(files::write("/vsis3/store/a", "new"), Failure);
    // The cleanup after a failed write must not delete the file that the store still has.
    EXPECT_EQ(store.files["a"], "old");
}
