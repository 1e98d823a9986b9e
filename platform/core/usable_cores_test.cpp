#include "platform/core/usable_cores.h"

#include "platform/core/scratch.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <thread>
#include <utility>
#include <vector>

#include <sched.h>

namespace vexa {
namespace {

TEST(UsableCores, AreThoseThatTheThreadIsBoundTo) {
    std::thread([] {
        const size_t all = usableCores();
        cpu_set_t cores;
        ASSERT_EQ(::sched_getaffinity(0, sizeof cores, &cores), 0);
        EXPECT_LE(all, static_cast<size_t>(CPU_COUNT(&cores)));
        int first = 0;
        while (!CPU_ISSET(first, &cores)) ++first;
        CPU_ZERO(&cores);
        CPU_SET(first, &cores);
        ASSERT_EQ(::sched_setaffinity(0, sizeof cores, &cores), 0);
        EXPECT_EQ(usableCores(), 1U);
    }).join();
}

TEST(UsableCores, AreGrantedByControlGroups) {
    struct Case {
        const char *what, *groups;
        std::vector<std::pair<const char*, const char*>> files;
        double cores;
    };
    const Case cases[]{
        {"no limit", "0::/job\n", {{"job/cpu.max", "max 100000"}}, INFINITY},
        {"parts of a core count as one", "0::/job\n", {{"job/cpu.max", "250000 100000"}}, 3},
        {"outer groups limit inner ones",
         "0::/batch/job\n",
         {{"batch/job/cpu.max", "800000 100000"}, {"batch/cpu.max", "200000 100000"}},
         2},
        {"version 1, in a container that is told its path outside",
         "5:memory:/docker/7f\n4:cpu,cpuacct:/docker/7f\n0::/\n",
         {{"cpu/cpu.cfs_quota_us", "20000"}, {"cpu/cpu.cfs_period_us", "50000"}},
         1},
        {"version 1 without a limit",
         "4:cpu:/\n",
         {{"cpu/cpu.cfs_quota_us", "-1"}, {"cpu/cpu.cfs_period_us", "100000"}},
         INFINITY},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.what);
        ScratchFileHelper scratch;
        const std::filesystem::path system = scratch.makeFolder();
        const auto write = [&](const std::string& path, const char* text) {
            std::filesystem::create_directories((system / path).parent_path());
            std::ofstream(system / path) << text;
        };
        write("proc/self/cgroup", one.groups);
        for (const auto& [path, text] : one.files) write(std::string("sys/fs/cgroup/") + path, text);
        EXPECT_EQ(grantedCores(system.string()), one.cores);
    }
}

}  // namespace
}  // namespace vexa
