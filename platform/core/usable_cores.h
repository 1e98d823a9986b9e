// How many threads can work at once in this process: one for each core, or fewer where the process is bound to some of
// them, or where its container or job may use only part of their time.
#pragma once

#include <cstddef>
#include <string>

namespace vexa {

size_t usableCores();  // at least 1

// The cores whose time the control groups grant this process, counted up; infinity without a limit. `system` is the
// folder in which /proc and /sys are found.
double grantedCores(const std::string& system = "");

}  // namespace vexa
