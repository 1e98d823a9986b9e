#include "platform/core/file.h"

#include "platform/core/draft.h"

#include <gtest/gtest.h>

#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <sys/stat.h>
#include <thread>

namespace vexa {
namespace {

class Files : public testing::Test {
protected:
    void SetUp() override {
        char pattern[] = "/tmp/vexa-test-XXXXXX";
        folder = mkdtemp(pattern);
    }
    void TearDown() override { std::filesystem::remove_all(folder); }
    std::string at(const char* name) const { return folder + "/" + name; }
    std::string folder;
};

mode_t modeOf(const std::string& path) {
    struct stat info;
    return ::stat(path.c_str(), &info) == 0 ? info.st_mode & 0777 : 0;
}

TEST_F(Files, AreWholeWhoeverWritesThem) {
    const std::string path = at("shared"), one(300000, '1'), two(70000, '2');
    replaceFile(path, one);
    std::jthread other([&] {
        for (int i = 0; i < 50; ++i) replaceFile(path, two);
    });
    std::jthread reader([&] {
        for (int i = 0; i < 100; ++i) {
            const std::string content = readFile(path);
            EXPECT_TRUE(content == one || content == two) << content.size();
        }
    });
    for (int i = 0; i < 50; ++i) replaceFile(path, one);
    other.join();
    reader.join();
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
}

TEST_F(Files, StayPrivateWhenReplaced) {
    replaceFile(at("key"), "old", 0600);
    replaceFile(at("key"), "new");
    EXPECT_EQ(modeOf(at("key")), 0600u);
    EXPECT_EQ(readFile(at("key")), "new");
}

// A writer is killed at arbitrary moments. The file must have its old content or the new, and the next writer must
// remove the draft that was left.
TEST_F(Files, LeaveNothingOfAKilledWriter) {
    const std::string path = at("a"), large(30'000'000, 'x');
    const auto names = [&] {
        std::set<std::string> found;
        for (const auto& entry : std::filesystem::directory_iterator(folder))
            found.insert(entry.path().filename().string());
        return found;
    };
    size_t left = 0;
    for (int turn = 0; turn < 10; ++turn) {
        replaceFile(path, "old");
        const size_t before = names().size();
        const pid_t child = ::fork();
        if (!child)
            for (;;) replaceFile(path, large);
        while (names().size() == before) ::usleep(100);  // a busy machine starts the child late
        ::usleep(static_cast<useconds_t>(400 * turn));
        replaceFile(at("b"), "");  // must not remove drafts that are still in use
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        const std::string content = readFile(path);
        EXPECT_TRUE(content == "old" || content == large);
        left += names().size() - 2;
        replaceFile(at("b"), "");
        EXPECT_EQ(names(), (std::set<std::string>{"a", "b"}));
    }
    EXPECT_GT(left, 0u);
}

TEST_F(Files, OfTheUserStayWhateverTheyAreCalled) {
    for (const char* name : {".scratch", ".saving", ".notes.scratch", ".run-7.scratch"}) {
        std::filesystem::create_directory(at(name));
        replaceFile(at(name) + "/notes", "mine");
    }
    for (const char* name : {".old.saving", ".a.tif.saving"}) std::ofstream(at(name)) << "mine";
    const auto count = [&] { return std::distance(std::filesystem::recursive_directory_iterator(folder), {}); };
    const auto before = count();
    FoundFolder(FoundFolder::nameBeside(at("a.tif")), at("a.tif"), {}).stay();  // as a killed process leaves it
    EXPECT_EQ(count(), before + 1);
    replaceFile(at("a"), "");
    EXPECT_EQ(count(), before + 1);
    EXPECT_TRUE(std::filesystem::exists(at("a")));
    EXPECT_EQ(withoutDrafts("/x/.old.saving/a and /x/.a-vexa.saving/a"), "/x/.old.saving/a and /x/a");
}

// A process that clears drafts may get the lock of one whose owner has just finished, while another owner begins a
// draft of the same name.
TEST_F(Files, AreNotClearedAwayWhileSomebodyBegins) {
    std::atomic<bool> isOver = false;
    std::jthread other([&] {
        while (!isOver) clearDrafts(folder);
    });
    for (int i = 0; i < 1000; ++i) {
        const FoundFolder made(FoundFolder::nameBeside(at("a")), at("a"), std::chrono::seconds(5));
        ASSERT_NO_THROW(std::ofstream(made.path() + "/a") << "new");
        ASSERT_TRUE(std::filesystem::exists(made.path() + "/a")) << i;
    }
    isOver = true;
}

// A host may fork at any time, and the child may outlive the lock's holder.
TEST_F(Files, LocksEndWithTheirHolderThoughAChildHasTheFile) {
    const auto open = [&] { return HeldFile(::open(at("a").c_str(), O_RDWR | O_CREAT, 0600)); };
    pid_t child;
    {
        HeldFile whole = open(), byte = open();
        ASSERT_TRUE(whole.lock(LOCK_EX) && byte.lockByte(1000, F_WRLCK, false));
        child = ::fork();
        if (child == 0) {
            { const HeldFile taken = std::move(whole); }  // must not release the parent's lock
            ::pause();
            ::_exit(0);
        }
        HeldFile other = open();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        EXPECT_FALSE(other.lock(LOCK_EX | LOCK_NB));
        EXPECT_FALSE(other.lockByte(1000, F_WRLCK, false));
    }
    HeldFile next = open();
    EXPECT_TRUE(next.lock(LOCK_EX | LOCK_NB) && next.lockByte(1000, F_WRLCK, false));
    ::kill(child, SIGKILL);
    ::waitpid(child, nullptr, 0);
}

}  // namespace
}  // namespace vexa
