// A trace for diagnosis in the field, off by default: the environment variable RASTER_LOG_FILE names a log file, or the
// user's settings folder holds a file "enable_log" (its content, when there is any, names the log file). Each process
// appends to a file of its own: "trace.txt" in process 17 is "trace_17.txt". Decided once, at the first line.
#pragma once

#include <string>
#include <string_view>

namespace vexa {

void WriteRasterLog(std::string_view text, std::string_view detail = {});  // never fails
std::string ToLogString(const char16_t* text);

}  // namespace vexa
