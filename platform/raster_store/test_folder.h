// A folder for the files of a test, which is deleted at its end.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <string>
#include <unistd.h>

class TestFolder : public testing::Test {
protected:
    void SetUp() override {
        std::filesystem::remove_all(folder_);
        std::filesystem::create_directories(folder_);
    }
    void TearDown() override { std::filesystem::remove_all(folder_); }

    std::string path(const std::string& name) const { return folder_ + "/" + name; }
    std::set<std::string> listing() const {
        std::set<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder_))
            names.insert(entry.path().filename().string());
        return names;
    }

    // How many bytes this process has read from files until now.
    static int64_t bytesRead() {
        std::string word;
        int64_t bytes = 0;
        std::ifstream("/proc/self/io") >> word >> bytes;
        return bytes;
    }

private:
    const std::string folder_ = testing::TempDir() + "vexa_" +
                                testing::UnitTest::GetInstance()->current_test_info()->name() + "_" +
                                std::to_string(::getpid());
};
