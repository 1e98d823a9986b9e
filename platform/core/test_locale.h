// For tests: gives the process a locale with decimal commas for a scope, as hosts with windows do for their users.
#pragma once

#include <gtest/gtest.h>

#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include <unistd.h>

namespace vexa {

class CommaLocale {
public:
    CommaLocale() {
        std::filesystem::create_directories(folder_);
        const std::string make = "localedef -i de_DE -f UTF-8 '" + folder_ + "/de_DE.UTF-8' 2>/dev/null";
        const bool isMade = std::system(make.c_str()) <= 256 && setenv("LOCPATH", folder_.c_str(), 1) == 0;
        if (!isMade || !std::setlocale(LC_ALL, "de_DE.UTF-8"))
            std::puts("There is no locale with commas on this machine.");
    }
    ~CommaLocale() {
        std::setlocale(LC_ALL, "C");
        unsetenv("LOCPATH");
        std::filesystem::remove_all(folder_);
    }
    CommaLocale(const CommaLocale&) = delete;
    CommaLocale& operator=(const CommaLocale&) = delete;

private:
    const std::string folder_ = testing::TempDir() + "vexa_locales_" + std::to_string(getpid());
};

}  // namespace vexa
