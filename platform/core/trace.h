// The diagnostic log: which functions ran, with which arguments, and for how long.
//
//     Trace trace(5, "ImageRegistration.GenerateDSM", [&] { return "From " + std::to_string(count) + " images."; });
//     trace.parameters("folder", folder, "resolution", resolution);
//
// Tracing is off unless the setting "TraceLevel" (environment: VEXA_Raster_TraceLevel) sets a level: 1 for results, 5
// for whole jobs, 100 for their steps, 200 also for their arguments. "TraceFile" names the file. Below its
// level a Trace costs one comparison, and its text isn't made. Never pass a password or a key.
#pragma once

#include <vexa/ref.h>
#include <vexa/track_cancel.h>

#include "platform/com/numbers.h"

#include <atomic>
#include <chrono>
#include <string>
#include <string_view>

namespace vexa {

extern std::atomic<int> knownTraceLevel;  // -1 until the setting is read
int readTraceLevel();
inline bool traces(int level) {
    const int known = knownTraceLevel.load(std::memory_order_acquire);
    return level <= (known >= 0 ? known : readTraceLevel());
}
void writeTrace(std::string_view id, std::string_view text);  // call only when `traces` answers true for the level

// Sends the calling thread's trace to a host's log, too, while the object lives.
class HostLog {
public:
    explicit HostLog(ILog* log);
    ~HostLog();
    HostLog(const HostLog&) = delete;
    HostLog& operator=(const HostLog&) = delete;

private:
    const Ref<ILog> log_;
    ILog* const outerLog_;
};

class Trace {
public:
    template<class Message> Trace(int level, const char* id, Message&& message) : id_(traces(level) ? id : nullptr) {
        if (id_) begin(message());
    }
    ~Trace() {
        if (id_) end();
    }
    Trace(const Trace&) = delete;
    Trace& operator=(const Trace&) = delete;

    // Takes names and values in turn.
    template<class... NamesAndValues> void parameters(const NamesAndValues&... all) const {
        if (!id_ || !traces(200)) return;
        std::string list;
        append(list, all...);
        writeTrace(id_, "Input parameters: { " + list + " }.");
    }

private:
    void begin(std::string message);
    void end() noexcept;

    static void append(std::string&) {}
    template<class Value, class... More>
    static void append(std::string& list, std::string_view name, const Value& value, const More&... more) {
        list.append(list.empty() ? "\"" : ", \"").append(name).append("\": ");
        if constexpr (std::is_arithmetic_v<Value>) list += numberText(value);
        else list.append("\"").append(value).append("\"");
        append(list, more...);
    }

    const char* id_;  // null when the trace is off
    std::string message_;
    std::chrono::steady_clock::time_point start_;
};

}  // namespace vexa
