/*
 * Finds the trace level and writes the trace lines. The first call of `traces` leads to
 * readTraceLevel, which fills in the file name before it publishes the level, so threads that see
 * a positive level also see the whole name. Trace then calls `begin` and `end`, which pass their
 * lines through writeTrace to the file and to the thread's host log, if there is one.
 */
#include "platform/core/trace.h"

#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/log_file.h"
#include "platform/core/settings.h"

#include <cstdio>
#include <mutex>

namespace vexa {
namespace {

std::mutex deciding;
thread_local ILog* hostLog = nullptr;
char file[4200];  // a plain array needs no destructor: threads may trace while the process ends

}  // namespace

constinit std::atomic<int> knownTraceLevel = -1;

int readTraceLevel() {
    const std::lock_guard lock(deciding);
    // Another thread may have read the setting while this one waited for the lock.
    if (const int known = knownTraceLevel; known >= 0) return known;
    int level = 0;
    try {
        level = std::max(0, GetRegInt(RasterRegistry::path, "TraceLevel", 0));
        if (level > 0) {
            const auto named = setting(RasterRegistry::path, "TraceFile");
            if (!named) makeFolders(settingsFolder(), 0700);
            const std::string path = logFileOfProcess(named ? *named : settingsFolder() + "/trace.log");
            // The array starts as zeros, so a shorter path stays terminated; one that doesn't fit
            // leaves the name empty.
            if (path.size() < sizeof file) path.copy(file, path.size());
        }
    } catch (...) {
        level = 0;  // the code that needs the settings reports the failure
    }
    return knownTraceLevel = level;
}

void writeTrace(std::string_view id, std::string_view text) {
    const std::string source = "Raster." + std::string(id);
    appendLogLine(file, source, text);
    if (hostLog) hostLog->AddMessage(100, 0, Bstr(source + ": " + std::string(text)));
}

HostLog::HostLog(ILog* log) : log_(log), outerLog_(std::exchange(hostLog, log)) {}
HostLog::~HostLog() { hostLog = outerLog_; }

void Trace::begin(std::string message) {
    message_ = std::move(message);
    writeTrace(id_, "Begin function: " + message_);
    // Taken after the line is written, so that the time for writing it isn't counted.
    start_ = std::chrono::steady_clock::now();
}

void Trace::end() noexcept {
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start_;
    char took[40];
    std::snprintf(took, sizeof took, " (%.3f ms)", time.count());
    try {
        writeTrace(id_, "End function: " + message_ + took);
    } catch (...) {}
}

}  // namespace vexa
