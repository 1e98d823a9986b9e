/*
 * Checks that temporary files and folders last as long as the object that lists them, that their
 * folders lie on a disk, and that a claimed lock has one holder. The tests work on real files and
 * look for them again after the owner's scope has ended, since removal happens in destructors.
 */
#include "platform/core/scratch.h"

#include "platform/core/file.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <linux/magic.h>
#include <sys/vfs.h>

namespace vexa {
namespace {

TEST(Scratch, GoesWithItsScopeUnlessItIsKept) {
    std::string folder, file, kept;
    {
        ScratchFileHelper scratch;
        folder = scratch.makeFolder("run_");
        replaceFile(folder + "/deep", "x");
        file = scratch.add(temporaryPath(GetUniqueName(), "csv"));
        // An extension counts with or without its dot: the "csv" above must also give a name that
        // ends with ".csv".
        kept = scratch.add(temporaryPath(GetUniqueName(), ".csv"));
        replaceFile(file, "1");
        replaceFile(kept, "2");
        scratch.keep(kept);
        // The move swaps the lists with empty ones. So `scratch` has nothing left to remove, and
        // `taken` must do it all at the end of the scope.
        const ScratchFileHelper taken = std::move(scratch);
        EXPECT_TRUE(fileExists(file) && file.ends_with(".csv"));
        EXPECT_EQ(std::filesystem::status(folder).permissions(), std::filesystem::perms::owner_all);
    }
    EXPECT_FALSE(fileExists(folder));
    EXPECT_FALSE(fileExists(file));
    EXPECT_TRUE(fileExists(kept));
    removeFile(kept);
}

TEST(Scratch, LiesOnDiskWhereOtherTemporaryFilesLieInMemory) {
    struct statfs disk;
    // Only a machine with /dev/shm in memory and /var/tmp on a disk can show the difference.
    if (::statfs("/dev/shm", &disk) != 0 || disk.f_type != TMPFS_MAGIC || ::statfs("/var/tmp", &disk) != 0 ||
        disk.f_type == TMPFS_MAGIC)
        GTEST_SKIP() << "This machine has no such folders.";
    const char* const set = std::getenv("TMPDIR");
    // A copy, because setenv may invalidate the text that getenv gave. Afterwards `set` only tells
    // an unset variable from an empty one.
    const std::string before = set ? set : "";
    ::setenv("TMPDIR", "/dev/shm", 1);
    {
        ScratchFileHelper scratch;
        EXPECT_TRUE(scratch.makeFolder().starts_with("/var/tmp/"));
    }
    if (set) ::setenv("TMPDIR", before.c_str(), 1);
    else ::unsetenv("TMPDIR");
}

TEST(Scratch, AClaimIsOneHoldersAndLeavesNoFile) {
    ScratchFileHelper scratch;
    const std::string path = scratch.makeFolder() + "/claim";
    {
        const FileLock first(path, FileLock::claimed);
        EXPECT_TRUE(first);
        // The claim must also keep out the process that already holds it.
        EXPECT_FALSE(FileLock(path, FileLock::claimed));
        EXPECT_FALSE(FileLock(path, FileLock::tried));
        EXPECT_TRUE(fileExists(path));
    }
    EXPECT_FALSE(fileExists(path));
    replaceFile(path, "");  // as a killed holder leaves it
    EXPECT_TRUE(FileLock(path, FileLock::claimed));
    EXPECT_FALSE(fileExists(path));
    // A lock file that can't be made raises a failure, unlike a claim that is merely taken.
    EXPECT_THROW(FileLock("/proc/nowhere/claim", FileLock::claimed), std::exception);
}

}  // namespace
}  // namespace vexa
