/*
 * Replaces and creates files in a temporary folder, then checks who can read or write the result.
 * The first test needs root: it forks children that take on other user ids, lets them replace the
 * file and asks with access() what each user may do before and after. The other tests compare only
 * mode bits, for a folder that takes over a file's rights and for companions created beside a
 * raster.
 */
#include "platform/core/file_rights.h"

#include "platform/core/file.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <grp.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>
#include <vector>

namespace vexa {
namespace {

constexpr uid_t owner = 61001, writer = 61002, member = 61003, stranger = 61004;
constexpr gid_t team = 61010, own = 61020;

// Runs `work` in a child process as another user, and gives its result.
int as(uid_t user, std::vector<gid_t> groups, const std::function<int()>& work) {
    const pid_t child = ::fork();
    if (!child) {
        // Stays 99 when switching the user fails or `work` throws. Neither can pass for a result,
        // as the rights below are at most 6 and a replacement gives 0.
        int answer = 99;
        try {
            // The groups have to be set before the user, because a process that has given up root
            // can no longer change them. `own + user` gives each user a group of their own, which
            // is never `team`.
            if (::setgroups(groups.size(), groups.data()) == 0 && ::setgid(own + user) == 0 && ::setuid(user) == 0)
                answer = work();
        } catch (const std::exception&) {}
        ::_exit(answer);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    return WEXITSTATUS(status);
}

class FileRights : public testing::Test {
protected:
    void SetUp() override {
        char pattern[] = "/tmp/vexa-test-XXXXXX";
        folder = mkdtemp(pattern);
    }
    void TearDown() override { std::filesystem::remove_all(folder); }
    std::string folder;
};

}  // namespace

TEST_F(FileRights, StayWhoeverReplacesTheFile) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can be several users";
    // mkdtemp() makes the folder for its owner alone, but the other users must reach the file and
    // create drafts beside it.
    std::filesystem::permissions(folder, std::filesystem::perms::all);
    const std::string path = folder + "/a.tif";
    const auto rights = [&] {
        std::vector<int> all;
        for (const auto& [user, groups] :
             {std::pair(owner, std::vector{team}), {owner, {}}, {member, {team}}, {stranger, {}}})
            all.push_back(as(user, groups, [&] {
                // Counts like a digit of a mode: read and write give 6, read alone 4.
                return (::access(path.c_str(), R_OK) == 0 ? 4 : 0) + (::access(path.c_str(), W_OK) == 0 ? 2 : 0);
            }));
        return all;
    };
    for (const mode_t mode : {0660, 0640, 0664, 0644, 0604, 0600})
        for (const auto& [user, groups] : {std::pair(uid_t{0}, std::vector<gid_t>{}), {writer, {team}}, {writer, {}}}) {
            SCOPED_TRACE(testing::Message() << std::oct << mode << std::dec << " by " << user << " " << groups.size());
            // Otherwise the replacement would take over the rights that the previous turn left.
            std::filesystem::remove(path);
            replaceFile(path, "old");
            ASSERT_TRUE(::chown(path.c_str(), owner, team) == 0 && ::chmod(path.c_str(), mode) == 0);
            const std::vector<int> before = rights();
            ASSERT_EQ(as(user, groups, [&] { return replaceFile(path, "new"), 0; }), 0);
            EXPECT_EQ(rights(), before);
            struct stat now;
            ASSERT_EQ(::stat(path.c_str(), &now), 0);
            // Only root can restore the owner, so a file written by `writer` belongs to `writer`.
            // The rights must be the same nevertheless.
            EXPECT_EQ(now.st_uid, user ? user : owner);
            EXPECT_EQ(now.st_gid == team, !user || !groups.empty());
            EXPECT_EQ(readFile(path), "new");
        }
}

TEST_F(FileRights, LetThoseIntoAFolderWhoCouldReadTheFile) {
    const std::string file = folder + "/a", made = folder + "/b";
    const auto modeOf = [](const std::string& path) {
        return static_cast<int>(std::filesystem::status(path).permissions());
    };
    replaceFile(file, "");
    makeFolders(made + "/below");
    replaceFile(made + "/below/c", "");
    ASSERT_EQ(::chmod(file.c_str(), 0640), 0);
    giveRights(made, file);
    // Whoever may read also needs the execute bit to enter a folder: 0640 becomes 0750, while the
    // file inside gets 0640.
    EXPECT_EQ(modeOf(made), 0750);
    EXPECT_EQ(modeOf(made + "/below"), 0750);
    EXPECT_EQ(modeOf(made + "/below/c"), 0640);
    giveRights(file, made);
    EXPECT_EQ(modeOf(file), 0640);
}

// The umask of the process that writes the companion has no influence.
TEST_F(FileRights, AreThoseOfTheRasterForWhatIsNewBesideIt) {
    replaceFile(folder + "/a.tif", "");
    for (const mode_t mode : {0600, 0640, 0664, 0444}) {
        ASSERT_EQ(::chmod((folder + "/a.tif").c_str(), mode), 0);
        for (const char* ending : {".aux.xml", ".ovr"}) {
            const std::string path = folder + "/a.tif" + ending;
            replaceFile(path, "");
            struct stat made;
            ASSERT_EQ(::stat(path.c_str(), &made), 0);
            // The owner can always write the companion, even beside a read-only raster: 0444 gives
            // 0644.
            EXPECT_EQ(made.st_mode & 0777, mode | 0200);
            // A companion left here would pass its own rights on to the next one.
            removeFile(path);
        }
    }
}

}  // namespace vexa
