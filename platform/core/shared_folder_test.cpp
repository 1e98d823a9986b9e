/*
 * Plays both sides of a shared folder on one machine: the owner that marks and locks it, and the
 * other machine that looks at the mark or clears what was left behind. Locks that can't be seen
 * are imitated by files without a lock. What needs a process in sharing mode runs in a process of
 * its own.
 */
#include "platform/core/shared_folder.h"

#include "platform/core/file.h"
#include "platform/core/scratch.h"
#include "platform/core/test_process.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <filesystem>

namespace vexa {
namespace {

TEST(SharedFolder, IsKnownByAFileWhoseLockIsSeen) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder();
    std::string read, written;
    {
        const SharedFolder forReaders(folder, false), forWriters(folder, true);
        read = forReaders.mark();
        written = forWriters.mark();
        EXPECT_EQ(troubleWith(read), "");
        // Passes only because the lock refuses a second descriptor, even one of the same process.
        EXPECT_EQ(troubleWith(written), "");
        std::filesystem::create_directory(folder + "/unlocked");  // what a machine sees that gets no locks
        // A copy has the name that asks for a lock, but no lock, which belongs to the original
        // file.
        std::filesystem::copy_file(written, folder + "/unlocked/locked");
        EXPECT_TRUE(troubleWith(folder + "/unlocked/locked").starts_with("it doesn't see the locks"));
        // Has to go here, as the folder must be empty at the end.
        std::filesystem::remove_all(folder + "/unlocked");
    }
    // The marks went with their owners. The message names the shared folder, two levels above the
    // mark.
    for (const std::string& mark : {read, written})
        EXPECT_EQ(troubleWith(mark), "it doesn't have the folder " + folder);
    EXPECT_TRUE(std::filesystem::is_empty(folder));
}

// Another machine can lock neither its drafts nor a folder so that this one would see it.
TEST(SharedFolder, KeepsWhatOtherMachinesWrite) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder(), draft = folder + "/.7-unlocked-" + GetUniqueName() + ".saving",
                      found = FoundFolder::nameBeside(folder + "/a.tif");
    replaceFile(draft, "unfinished");
    {
        // A lock on the first byte of the file beside the folder shows that the owner lives. It is
        // taken before the folder is made, so the folder never stands there without it.
        HeldFile lock(::open((found + ".lock").c_str(), O_RDWR | O_CREAT, 0600));
        ASSERT_TRUE(lock.lockByte(0, F_WRLCK, false));
        makeFolders(found);
        clearDrafts(folder);
        EXPECT_TRUE(fileExists(draft));
        EXPECT_TRUE(fileExists(found));
    }
    // The lock ended with its scope while the files stayed, as after a killed owner. Now both the
    // folder and its lock file must go.
    clearDrafts(folder);
    EXPECT_FALSE(fileExists(found)) << "its owner was killed";
    EXPECT_FALSE(fileExists(found + ".lock"));
}

// Disabled, so a normal run passes over it: shareWithMachines changes the whole process, and the
// tests after it would run in sharing mode.
TEST(SharedFolder, DISABLED_InAProcessThatShares) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder(), target = folder + "/a", found = FoundFolder::nameBeside(target);
    shareWithMachines();
    {
        ScratchFileHelper tables;
        replaceFile(tables.makeFolderForWorkers(target) + "/table", "");
        EXPECT_TRUE(fileExists(found + "/table"));
        // Opened without O_CREAT, so this also needs the lock file to exist already.
        HeldFile other(::open((found + ".lock").c_str(), O_RDWR));
        EXPECT_FALSE(other.lockByte(0, F_WRLCK, false)) << "other machines only see this lock";
    }
    EXPECT_TRUE(std::filesystem::is_empty(folder));
}
TEST(SharedFolder, HoldsTheTablesOfWorkersAndALockForOtherMachines) {
    // The name must stay that of the disabled test above.
    EXPECT_EQ(runInAnotherProcess("SharedFolder.DISABLED_InAProcessThatShares", ""), 0);
}

}  // namespace
}  // namespace vexa
