// Log files for troubleshooting. Each process has its own, which only its user can read. A line is appended in one
// write, with its time.
#pragma once

#include <string>
#include <string_view>

namespace vexa {

std::string logFileOfProcess(const std::string& path);  // "trace.txt" in process 17 is "trace_17.txt"

// Writes "[2024-01-02 03:04:05][detail]: text". Failures are ignored: a log must not disturb what it reports on.
void appendLogLine(const char* path, std::string_view detail, std::string_view text) noexcept;

}  // namespace vexa
