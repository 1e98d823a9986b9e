// The control groups that this process is in. Containers, batch systems and services limit by them what it may use.
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace vexa {

// Calls visit(folder, isOld) for each group that may limit a resource, "memory" or "cpu": limits of outer groups apply
// to inner ones. The folder has the group's files, whose names differ between version 1 (old) and 2. `system` is the
// folder in which /proc and /sys are found.
void forEachControlGroup(std::string_view resource,
                         const std::function<void(const std::string& folder, bool isOld)>& visit,
                         const std::string& system = "");

}  // namespace vexa
