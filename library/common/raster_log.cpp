#include "common/raster_log.h"

#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/log_file.h"
#include "platform/core/settings.h"

#include <cstdlib>
#include <mutex>
#include <utility>

namespace vexa {
namespace {

// The path of the log file; empty if logging is off.
std::string logFile() {
    const char* variable = std::getenv("RASTER_LOG_FILE");
    std::string path = variable && std::char_traits<char>::length(variable) < 4096 ? variable : "";
    if (path.empty()) {
        const std::string folder = settingsFolder();
        if (!readFileIfThere(folder + "/enable_log", path)) return {};
        path.erase(path.find_last_not_of(" \t\r\n") + 1);
        if (path.empty()) path = folder + "/raster_log.log";
    }
    return logFileOfProcess(path);
}

}  // namespace

void WriteRasterLog(std::string_view text, std::string_view detail) {
    static std::mutex lock;
    static bool decided = false;
    static char path[4200];  // an array, because a string would be destroyed while the library may still log
    const std::lock_guard guard(lock);
    if (!std::exchange(decided, true)) {
        try {
            const std::string file = logFile();
            if (file.size() < sizeof path) file.copy(path, file.size());
        } catch (...) {
            // Errors of logging must not disturb the operation that is logged.
        }
    }
    if (path[0]) appendLogLine(path, detail, text);
}

std::string ToLogString(const char16_t* text) {
    if (!text) return {};
    const std::string converted = toUtf8(text);
    return converted.empty() ? "<empty>" : converted;
}

}  // namespace vexa
