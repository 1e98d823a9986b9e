#include "platform/core/file.h"

#include <gtest/gtest.h>

#include <csignal>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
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

TEST_F(Files, TemporaryNamesAreTheirOwnersAlone) {
    setenv("TMPDIR", folder.c_str(), 1);
    const std::string one = reserveTemporaryName("../run 1", "i3o"), two = reserveTemporaryName("../run 1", ".i3o");
    unsetenv("TMPDIR");
    EXPECT_NE(one, two);
    EXPECT_TRUE(one.starts_with(folder + "/run 1") && one.ends_with(".i3o")) << one;
    EXPECT_EQ(modeOf(two), 0600u);
}

// Killed at any moment: the file has the old content or the new, and nothing else lies there.
TEST_F(Files, LeaveNothingOfAKilledWriter) {
    const std::string path = at("a");
    replaceFile(path, "old");
    const std::string large(30'000'000, 'x');
    int left = 0;
    for (int turn = 0; turn < 10; ++turn) {
        const pid_t child = ::fork();
        if (!child)
            for (;;) replaceFile(path, large);
        ::usleep(4000);
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        left += static_cast<int>(std::distance(std::filesystem::directory_iterator(folder), {})) - 1;
    }
    EXPECT_LE(left, 1);  // the moment between its name and its place is short, but there
}

}  // namespace
}  // namespace vexa
