#include "platform/geometry/proj_context.h"

#include <gtest/gtest.h>

#include <csignal>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace vexa {
namespace {

// A host may fork while other threads open PROJ's database. The test does so in a child process, which opens the
// database anew.
TEST(ProjContext, HostsCanForkWhileOthersOpenTheDatabase) {
    const pid_t host = ::fork();
    if (!host) {
        ::setpgid(0, 0);
        ::alarm(60);
        std::vector<std::thread> others;
        for (int i = 0; i < 4; ++i)
            others.emplace_back(
                [] { PjPtr(proj_create_from_database(projContext(), "EPSG", "32633", PJ_CATEGORY_CRS, 0, nullptr)); });
        for (int i = 0; i < 10; ++i) {
            const pid_t program = ::fork();
            if (!program) ::_exit(0);
            ::waitpid(program, nullptr, 0);
        }
        for (std::thread& other : others) other.join();
        ::_exit(0);
    }
    int status = -1;
    ::waitpid(host, &status, 0);
    ::kill(-host, SIGKILL);  // ends a child that hangs
    EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace vexa
