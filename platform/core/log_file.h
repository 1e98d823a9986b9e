// Lines for those who look for a fault: appended whole, each with its time, to a file of the process's own that only
// its user can read.
#pragma once

#include <string>
#include <string_view>

namespace vexa {

std::string logFileOfProcess(const std::string& path);  // "trace.txt" in process 17 is "trace_17.txt"

// "[2024-01-02 03:04:05][detail]: text". What can't be written is dropped: a log must not disturb what it tells of.
void appendLogLine(const char* path, std::string_view detail, std::string_view text) noexcept;

}  // namespace vexa
