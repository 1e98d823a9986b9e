// Runs one test of this program in another process. Such a test is disabled, so that it doesn't run by itself.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

namespace vexa {

// `variables` are set for the other process, as a shell reads them. Returns 0 if the test passes.
inline int runInAnotherProcess(const std::string& test, const std::string& variables) {
    return std::system((variables + " '" + std::filesystem::read_symlink("/proc/self/exe").string() +
                        "' --gtest_also_run_disabled_tests --gtest_brief=1 --gtest_filter=" + test)
                           .c_str());
}

}  // namespace vexa
