#include "platform/core/control_groups.h"

#include <fstream>

namespace vexa {

void forEachControlGroup(std::string_view resource,
                         const std::function<void(const std::string& folder, bool isOld)>& visit,
                         const std::string& system) {
    const std::string name(resource);
    std::ifstream groups(system + "/proc/self/cgroup");
    for (std::string line; std::getline(groups, line);) {  // "4:cpu,cpuacct:/path" in version 1, "0::/path" in 2
        const size_t kinds = line.find(':') + 1, path = line.find(':', kinds) + 1;
        const bool isOld = path != kinds + 1;
        if (isOld && ("," + line.substr(kinds, path - 1 - kinds) + ",").find("," + name + ",") == std::string::npos)
            continue;
        const std::string root = system + "/sys/fs/cgroup" + (isOld ? "/" + name : "");
        // A container sees its own group as the outermost, whatever path it is told.
        for (std::string group = line.substr(path);; group.erase(group.rfind('/'))) {
            visit(root + group, isOld);
            if (group.find('/') == std::string::npos) break;
        }
    }
}

}  // namespace vexa
