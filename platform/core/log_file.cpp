/*
 * Builds the log's name for a process and appends lines, opening and closing the file for each
 * line so that no handle is kept.
 */
#include "platform/core/log_file.h"

#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

namespace vexa {

std::string logFileOfProcess(const std::string& path) {
    const std::filesystem::path whole(path);
    // Only the last extension is set apart: "a.tar.gz" in process 17 becomes "a.tar_17.gz".
    return (whole.parent_path() / whole.stem()).string() + "_" + std::to_string(::getpid()) +
           whole.extension().string();
}

void appendLogLine(const char* path, std::string_view detail, std::string_view text) noexcept {
    try {
        const std::time_t now = std::time(nullptr);
        std::tm local{};
        char time[32];
        std::strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S", localtime_r(&now, &local));
        std::string line = std::string("[") + time;
        if (!detail.empty()) line.append("][").append(detail);
        line.append("]: ").append(text).append("\n");
        // O_APPEND puts each write at the current end, even when several threads write; 0600
        // matters only when the file is created.
        const int file = ::open(path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
        if (file < 0) return;
        [[maybe_unused]] const ssize_t written = ::write(file, line.data(), line.size());
        ::close(file);
    } catch (...) {}
}

}  // namespace vexa
