// Settings, keys and log files that outlast the process, in a folder of the test.
#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/file.h"
#include "platform/core/settings.h"
#include "platform/core/trace.h"
#include "common/raster_log.h"
#include "common/registration.h"

#include <vexa/text_cipher.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace vexa {
namespace {

// Gives each test a new, empty folder for its settings, so that tests neither see each other's
// changes nor touch the settings of whoever runs them.
class Lasting : public testing::Test {
protected:
    void SetUp() override {
        // mkdtemp writes the final name over the X characters, so this must be an array that can
        // be changed and not a pointer to a literal.
        char pattern[] = "/tmp/vexa-test-XXXXXX";
        folder = mkdtemp(pattern);
        setenv("VEXA_SETTINGS", folder.c_str(), 1);
    }
    void TearDown() override { std::filesystem::remove_all(folder); }
    std::string folder;
};

// Each source that is added wins over those before: the machine's 7, the user's 8, then 9 from the
// environment. Names differ in case and in the kind of slash on purpose, since neither may matter
// when a value is looked up.
TEST_F(Lasting, SettingsAreReadAndOverridden) {
    changeSettings(SettingsScope::machine,
                   [](SettingsKey& root) { root.keyAt("Software\\VEXA\\Raster").values["Limit"] = "7"; });
    EXPECT_EQ(RasterRegistry::GetDword("limit", 1), 7u);
    changeSettings(SettingsScope::user,
                   [](SettingsKey& root) { root.keyAt("software/vexa/raster").values["LIMIT"] = "8"; });
    EXPECT_EQ(RasterRegistry::GetDword("Limit", 1), 8u);
    setenv("VEXA_Raster_Limit", "9", 1);
    EXPECT_EQ(RasterRegistry::GetDword("Limit", 1), 9u);
    unsetenv("VEXA_Raster_Limit");
    replaceFile(settingsFolder() + "/settings.json",
                R"({"keys": {"Software": {"keys": {"VEXA": {"keys": {"Raster": {"values": {"Limit": 8}}}}}}}})");
    EXPECT_EQ(RasterRegistry::GetDword("Limit", 1), 8u) << "people write numbers without quotes";
    EXPECT_EQ(GetRegInt("Software\\Other", "Limit", 3), 3);
    // The change empties the keys before it fails. If that were written all the same, the user's 8
    // would be gone and the machine's 7 would show again.
    EXPECT_THROW(changeSettings(SettingsScope::user,
                                [](SettingsKey& root) {
                                    root.keys.clear();
                                    fail(E_FAIL);
                                }),
                 Failure);
    EXPECT_EQ(RasterRegistry::GetDword("Limit", 1), 8u) << "a change that fails changes nothing";
}

// Four processes add 25 names each, and the names never collide: process 2 writes 200 to 224. If
// one read the settings before another's change and wrote them after it, that change would be lost
// and fewer than 100 values would remain.
TEST_F(Lasting, ManyWritersLoseNothing) {
    for (int process = 0; process < 4; ++process)
        if (fork() == 0) {
            for (int i = 0; i < 25; ++i)
                changeSettings(SettingsScope::user,
                               [&](SettingsKey& root) { root.values[std::to_string(process * 100 + i)] = "x"; });
            // Leaves without running the rest of the tests or the exit handlers that the child has
            // inherited.
            _exit(0);
        }
    // wait returns -1 once there is no child left, which ends the loop.
    while (wait(nullptr) > 0) {}
    EXPECT_EQ(readSettings()->values.size(), 100u);
}

// Compares the whole settings file as text: registering twice must give the same as once, and
// unregistering must give back the file from before, with the unrelated key still in it.
TEST_F(Lasting, RegistrationComesAndGoes) {
    changeSettings(SettingsScope::user, [](SettingsKey& root) { root.keyAt("Other").values["kept"] = "yes"; });
    const std::string before = readFile(settingsFolder() + "/settings.json");
    ASSERT_EQ(registerClasses(), S_OK);
    const std::string once = readFile(settingsFolder() + "/settings.json");
    ASSERT_EQ(registerClasses(), S_OK);
    EXPECT_EQ(readFile(settingsFolder() + "/settings.json"), once);
    const auto key = readSettings()->find("Classes\\vexaDataSourcesRaster.TextCipherer\\CLSID");
    ASSERT_TRUE(key);
    EXPECT_EQ(key->values.at(""), toText(classes::TextCipherer));
    // Takes one key away beforehand, so that unregistering meets a class that is registered only
    // in part.
    changeSettings(SettingsScope::user,
                   [](SettingsKey& root) { root.remove("Classes\\vexaDataSourcesRaster.TextCipherer"); });
    ASSERT_EQ(unregisterClasses(), S_OK);
    EXPECT_EQ(readFile(settingsFolder() + "/settings.json"), before);
}

TEST_F(Lasting, CipheredTextsBelongToTheUser) {
    const auto cipher = create<ITextCipherer>(classes::TextCipherer);
    Variant sealed, again;
    Bstr text, digits;
    // The text has a letter that takes two bytes in UTF-8, so a conversion that handles only ASCII
    // would show.
    ASSERT_EQ(cipher->EncryptString(Bstr("pass w\xC3\xB6rd"), sealed.out()), S_OK);
    ASSERT_EQ(cipher->ToString(sealed.get(), digits.out()), S_OK);
    ASSERT_EQ(cipher->FromString(digits, again.out()), S_OK);
    ASSERT_EQ(cipher->DecryptString(again.get(), text.out()), S_OK);
    EXPECT_EQ(text.str(), "pass w\xC3\xB6rd");
    EXPECT_EQ(std::filesystem::status(settingsFolder() + "/text.key").permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    // One flipped bit in the last byte must make deciphering fail, not yield a different text.
    std::vector<uint8_t> changed = sealed.list<uint8_t>();
    changed.back() ^= 1;
    EXPECT_EQ(cipher->DecryptString(Variant(changed).get(), text.out()), E_FAIL);
    std::filesystem::remove(settingsFolder() + "/text.key");  // simulates another user, who has another key
    EXPECT_EQ(cipher->DecryptString(sealed.get(), text.out()), E_FAIL);
}

TEST_F(Lasting, FilesAreWholeOrUntouched) {
    const std::string path = folder + "/file.txt";
    replaceFile(path, "old");
    if (fork() == 0) {  // simulates a full disk
        // A write beyond the size limit raises this signal, which would end the process. Ignored,
        // it lets the write fail with an error that replaceFile can report.
        signal(SIGXFSZ, SIG_IGN);
        // The limit of 1000 bytes is below the 5000 that are written. It also lowers the hard
        // limit, which an ordinary process can't raise again, so this has to happen in a child.
        const rlimit limit{1000, 1000};
        setrlimit(RLIMIT_FSIZE, &limit);
        try {
            replaceFile(path, std::string(5000, 'x'));
        } catch (const Failure& failure) {
            // A failed expectation in the child wouldn't reach the parent, so the exit code tells
            // the result: 0 for the expected failure, 1 for another one, 2 if nothing was thrown.
            _exit(failure.code() == STG_E_MEDIUMFULL ? 0 : 1);
        }
        _exit(2);
    }
    int status = 0;
    wait(&status);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(readFile(path), "old");
    replaceFile(folder + "/other.txt", "other");
    EXPECT_FALSE(renameIfFree(path, folder + "/other.txt"));
    EXPECT_EQ(readFile(folder + "/other.txt"), "other");
    EXPECT_TRUE(renameIfFree(path, folder + "/third.txt"));
    // file.txt has become third.txt, so that and other.txt make two. A partial file left by the
    // failed replacement would be a third.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2) << "nothing is left lying about";
}

// Runs `work` in a process of its own, and returns what it writes to the log NAME.txt in the folder.
template<class Work> std::string logOf(const std::string& folder, const std::string& name, Work&& work) {
    const pid_t process = fork();
    if (process == 0) {
        work();
        _exit(0);
    }
    waitpid(process, nullptr, 0);
    std::string text;
    // The text stays empty if there is no such file, which is how the tests see that nothing was
    // logged.
    readFileIfThere(folder + "/" + name + "_" + std::to_string(process) + ".txt", text);
    return text;
}

// Each case runs in a new process, because a process keeps its first decision. What a child sets
// in its environment ends with it, so the last case really depends on the file enable_log and not
// on the variable of the case before.
TEST_F(Lasting, TheLogIsDecidedOnceForEachProcess) {
    const auto writeTwo = [] {
        WriteRasterLog("hello", "x");
        WriteRasterLog("again");
    };
    EXPECT_EQ(logOf(folder, "trace", writeTwo), "");
    const std::string log = logOf(folder, "trace", [&] {
        setenv("RASTER_LOG_FILE", (folder + "/trace.txt").c_str(), 1);
        writeTwo();
    });
    // The first 20 characters of a line vary with the run and are left out. The rest of the first
    // line is 12 long with its line break, so the second line starts at 32, and its own 20
    // characters are taken over unchecked.
    EXPECT_EQ(log.substr(20), "][x]: hello\n" + log.substr(32, 20) + "]: again\n");
    EXPECT_NE(logOf(folder, "other",
                    [&] {
                        makeFolders(settingsFolder());
                        replaceFile(settingsFolder() + "/enable_log", folder + "/other.txt\n");
                        writeTwo();
                    }),
              "");
}

TEST_F(Lasting, TracesWhatIsWantedAndMakesNoOtherText) {
    const auto run = [](const char* level) {
        setenv("VEXA_Raster_TraceLevel", level, 1);
        const Trace job(5, "Registration.Run", [] { return std::string("Run 2 images."); });
        // The text function throws when it is called, so this step also proves that no text is
        // made for a trace above the wanted level.
        const Trace step(100, "Registration.Step", []() -> std::string { throw std::logic_error("nobody asked"); });
        job.parameters("name", "a.tif", "count", 2);
    };
    setenv("VEXA_Raster_TraceFile", (folder + "/steps.txt").c_str(), 1);
    EXPECT_EQ(logOf(folder, "steps", [&] { run("4"); }), "");
    const std::string log = logOf(folder, "steps", [&] { run("99"); });
    // At level 99 the job of level 5 is traced and the step of level 100 isn't, which leaves one
    // line for the begin and one for the end. The parameters appear only in the run at 200.
    EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 2);
    EXPECT_NE(log.find("][Raster.Registration.Run]: Begin function: Run 2 images.\n"), std::string::npos);
    EXPECT_NE(log.find("][Raster.Registration.Run]: End function: Run 2 images. ("), std::string::npos);
    const std::string all = logOf(folder, "steps", [&] {
        setenv("VEXA_Raster_TraceLevel", "200", 1);
        Trace(200, "Registration.Run", [] { return std::string("Run."); }).parameters("name", "a.tif", "count", 2);
    });
    EXPECT_NE(all.find("]: Input parameters: { \"name\": \"a.tif\", \"count\": 2 }.\n"), std::string::npos);
    // This one was set in the test's own process, not in a child, and would otherwise reach later
    // tests.
    unsetenv("VEXA_Raster_TraceFile");
}

}  // namespace
}  // namespace vexa
