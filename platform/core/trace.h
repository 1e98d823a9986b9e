// The diagnostic log: which functions ran, with what, and for how long.
//
//     Trace trace(5, "ImageRegistration.GenerateDSM", [&] { return "Generate DSM from " + std::to_string(count) + " images."; });
//     trace.parameters("folder", folder, "resolution", resolution);
//
// It is off unless the setting "TraceLevel" (environment: VEXA_Raster_TraceLevel) says how much is wanted: 1 results, 5
// whole jobs, 100 their steps, 200 everything with its arguments. "TraceFile" names the file. A scope that isn't wanted
// costs one comparison, and its text isn't made. Never give it a password or a key.
#pragma once

#include <vexa/ref.h>
#include <vexa/track_cancel.h>

#include "platform/com/numbers.h"

#include <atomic>
#include <chrono>
#include <string>
#include <string_view>

namespace vexa {

extern std::atomic<int> knownTraceLevel;  // -1 until somebody asks
int readTraceLevel();
inline bool traces(int level) {
    const int known = knownTraceLevel.load(std::memory_order_acquire);
    return level <= (known >= 0 ? known : readTraceLevel());
}
void writeTrace(std::string_view id, std::string_view text);  // ask `traces` first

// What the calling thread traces goes to a host's log, too, for as long as this lives.
class HostLog {
public:
    explicit HostLog(ILog* log);
    ~HostLog();
    HostLog(const HostLog&) = delete;
    HostLog& operator=(const HostLog&) = delete;

private:
    const Ref<ILog> log_;
    ILog* const before_;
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

    // Names and values in turn.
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

    const char* id_;  // null when nobody listens
    std::string message_;
    std::chrono::steady_clock::time_point start_;
};

}  // namespace vexa
