// Tests of small services: dates, compression, external programs.
#include "platform/com/activation.h"
#include "platform/core/compress.h"
#include "platform/core/containers.h"
#include "platform/core/date.h"
#include "platform/core/file.h"
#include "platform/core/pack.h"
#include "platform/core/process.h"
#include "platform/core/progress.h"
#include "platform/core/scratch.h"
#include "platform/core/settings.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace vexa {
namespace {

TEST(Dates, KeepTheirFractionsAndZones) {
    // Days count from 1899-12-30 and seconds from midnight, both after the zone is taken off.
    // 01:30 at +02:00 is 23:30 on the day before: day 45351 and 23.5 * 3600 = 84600 seconds.
    const struct {
        const char* text;
        int32_t day;
        double seconds;
    } cases[] = {{"1899-12-30", 0, 0},
                 {"2024-02-29 12:30:15.123456", 45351, 45015.123456},
                 {"2024-03-01T01:30+02:00", 45351, 84600},
                 {"2024-02-29T23:30-01:00", 45352, 1800}};
    for (const auto& one : cases) {
        Moment moment;
        ASSERT_TRUE(readMoment(one.text, moment)) << one.text;
        EXPECT_EQ(moment.day, one.day) << one.text;
        EXPECT_NEAR(moment.seconds, one.seconds, 1e-9) << one.text;
    }
}

TEST(Settings, NoneInTheClosedHomeOfAnotherUser) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("settings test ");
    const char* before = std::getenv("VEXA_SETTINGS");
    // Copied before setenv, which may invalidate the text behind `before`.
    const std::string root = before ? before : "";
    setenv("VEXA_SETTINGS", (folder + "/closed").c_str(), 1);
    makeFolders(folder + "/closed/user");
    ::chmod((folder + "/closed").c_str(), 0);
    const uid_t user = ::geteuid();
    // Any other user keeps their own id here, as mode 0 already shuts them out.
    ASSERT_EQ(::seteuid(user == 0 ? 65534 : user), 0);  // root could read everything
    // The folders of both scopes lie below the closed one. Looking for either file fails with
    // EACCES, which counts as having no settings, so the default 7 comes back.
    EXPECT_NO_THROW(EXPECT_EQ(GetRegInt(RasterRegistry::path, "Number", 7), 7));
    // Must come before the chmod below: only the owner or root may open the folder again, and it
    // has to be open to be removed.
    ASSERT_EQ(::seteuid(user), 0);
    ::chmod((folder + "/closed").c_str(), 0700);
    if (before) setenv("VEXA_SETTINGS", root.c_str(), 1);
    else unsetenv("VEXA_SETTINGS");
}

TEST(Compress, ComesBackWholeOrNotAtAll) {
    std::vector<uint8_t> bytes(300000);
    // Gives runs of 128 equal bytes, which pack far below the half that is asked for.
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>(i >> 7);
    for (const Packing form : {Packing::zlib, Packing::gzip}) {
        std::vector<uint8_t> packed = compressed(bytes, form);
        EXPECT_LT(packed.size(), bytes.size() / 2);
        EXPECT_EQ(uncompressed(packed, bytes.size()), bytes);
        // The second argument is a limit: exactly the full size passes, one byte less fails.
        EXPECT_THROW(uncompressed(packed, bytes.size() - 1), Failure);
        // Half a stream must raise a failure, not give back the part that could be unpacked.
        packed.resize(packed.size() / 2);
        EXPECT_THROW(uncompressed(packed), Failure);
    }
    EXPECT_TRUE(uncompressed(compressed({})).empty());
}

TEST(Pack, ObjectsErrorsAndBytesComeBack) {
    const auto set = newPropertySet();
    setProperty(set.get(), "Name", "x");
    const Variant packed = PackObject(set.get());
    EXPECT_EQ(property(UnpackObject(packed).query<IPropertySet>().get(), "Name").text(), "x");
    // A packed object holds no error, so the answer is S_OK. A packed error gives its own code
    // here, and raises a failure when it is unpacked as an object.
    EXPECT_EQ(LoadErrorInfoFromBlob(packed), S_OK);
    EXPECT_EQ(LoadErrorInfoFromBlob(packError(E_ABORT, "why")), E_ABORT);
    EXPECT_THROW(UnpackObject(packError(E_ABORT, "why")), Failure);
    std::vector<uint8_t> bytes;
    // Each round adds one letter of "foobar", from no bytes to six, so that endings with two, one
    // and no padding signs all occur.
    for (const char* text : {"", "Zg==", "Zm8=", "Zm9v", "Zm9vYg==", "Zm9vYmE=", "Zm9vYmFy"}) {
        EXPECT_EQ(base64(bytes), text);
        EXPECT_EQ(fromBase64(text), bytes);
        if (bytes.size() < 6) bytes.push_back(static_cast<uint8_t>("foobar"[bytes.size()]));
    }
    // In turn: padding is missing, one letter holds too few bits for a byte, a sign is outside the
    // alphabet, and the length is no multiple of four.
    for (const char* wrong : {"Zg", "Z===", "Z?==", "====="}) EXPECT_THROW(fromBase64(wrong), Failure) << wrong;
}

TEST(Process, ArgumentsArriveAsTheyAreAndCancelEndsTheProgram) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("process test "), tool = folder + "/a tool", out = folder + "/out";
    // The script writes each argument on a line of its own into a file beside itself, then ends
    // with 3. The spaces in its folder and name are part of the test.
    replaceFile(tool, "#!/bin/sh\nfor a; do printf '%s\\n' \"$a\"; done > \"$0.args\"\nexit 3\n", 0700);
    EXPECT_EQ(runProgram(tool, {"a b", "$(touch /tmp/x)", "\"q\"", "*"}), 3);
    EXPECT_EQ(readFile(tool + ".args"), "a b\n$(touch /tmp/x)\n\"q\"\n*\n");
    EXPECT_THROW(runProgram(folder + "/none", {}), Failure);
    // While SIGCHLD is ignored, the system discards the exit status of children, so there is none
    // to return.
    const auto before = std::signal(SIGCHLD, SIG_IGN);
    EXPECT_EQ(runProgram("false", {}), std::nullopt) << "nobody can know how it ended";
    // An ignored signal stays ignored in a program that is started. The shell must still learn the
    // 5 of its own child, and reports it through a file because its own status is lost here.
    runProgram("sh", {"-c", "(exit 5); echo $? > '" + out + "'"});
    std::signal(SIGCHLD, before);
    EXPECT_EQ(readFile(out), "5\n");

    const auto cancel = create<ITrackCancel>(classes::TrackCancel);
    // Declared after `cancel`, so its destructor joins the thread before the object it uses is
    // released.
    std::jthread later([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        cancel->Cancel();
    });
    RasterStatusHelper status(cancel.get());
    const auto start = std::chrono::steady_clock::now();
    // The failure has to come soon after the cancel at 100 ms, long before the 30 seconds of sleep
    // are over.
    EXPECT_THROW(runProgram("sh", {"-c", "sleep 30; echo late > '" + out + "'"}, &status), Failure);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
}

}  // namespace
}  // namespace vexa
