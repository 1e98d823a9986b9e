// A log file for diagnosis at the user's site, off by default. It is switched on by the environment variable
// RASTER_LOG_FILE with the file's path, or by a file "enable_log" in the user's settings folder, which may contain the
// path. Each process writes a file of its own: "trace.txt" becomes "trace_17.txt" in process 17. The settings are read
// once, at the first message.
#pragma once

#include <string>
#include <string_view>

namespace vexa {

void WriteRasterLog(std::string_view text, std::string_view detail = {});  // never fails
std::string ToLogString(const char16_t* text);

}  // namespace vexa
