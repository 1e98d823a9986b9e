#include "server/raster_log.h"

#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/settings.h"

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <unistd.h>

namespace vexa {
namespace {

// Empty when there is to be no log.
std::string logFile() {
    const char* variable = std::getenv("RASTER_LOG_FILE");
    std::string path = variable && std::char_traits<char>::length(variable) < 4096 ? variable : "";
    if (path.empty()) {
        const std::string folder = settingsFolder();
        if (!readFileIfThere(folder + "/enable_log", path)) return {};
        path.erase(path.find_last_not_of(" \t\r\n") + 1);
        if (path.empty()) path = folder + "/raster_log.log";
    }
    const std::filesystem::path whole(path);
    return (whole.parent_path() / whole.stem()).string() + "_" + std::to_string(::getpid()) + whole.extension().string();
}

std::string lineOf(std::string_view text, std::string_view detail) {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    char time[32];
    std::strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S", localtime_r(&now, &local));
    std::string line = std::string("[") + time;
    if (!detail.empty()) line.append("][").append(detail);
    return line.append("]: ").append(text).append("\n");
}

}  // namespace

void WriteRasterLog(std::string_view text, std::string_view detail) {
    static std::mutex lock;
    static bool decided = false;
    static char path[4200];  // a plain array: nothing of it has to end before the library does
    std::lock_guard guard(lock);
    try {
        if (!decided) {
            const std::string file = logFile();
            if (file.size() < sizeof path) file.copy(path, file.size());
            decided = true;
        }
        if (!path[0]) return;
        const std::string line = lineOf(text, detail);
        const int file = ::open(path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);  // lines may tell of names and places
        if (file < 0) return;
        [[maybe_unused]] const ssize_t written = ::write(file, line.data(), line.size());
        ::close(file);
    } catch (...) {
        // A log that can't be written must not disturb what it tells of.
    }
}

std::string ToLogString(const char16_t* text) {
    if (!text) return {};
    const std::string converted = toUtf8(text);
    return converted.empty() ? "<empty>" : converted;
}

}  // namespace vexa
