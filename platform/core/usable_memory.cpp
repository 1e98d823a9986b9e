#include "platform/core/usable_memory.h"

#include <algorithm>
#include <fstream>
#include <string>

#include <sys/resource.h>
#include <unistd.h>

namespace vexa {

int64_t usableMemory() {
    int64_t most = int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE);
    rlimit own{};
    if (getrlimit(RLIMIT_AS, &own) == 0 && own.rlim_cur != RLIM_INFINITY)
        most = std::min(most, static_cast<int64_t>(own.rlim_cur));
    // The limit of each group holds for those inside of it. A container sees its own as the outermost.
    std::ifstream groups("/proc/self/cgroup");
    for (std::string line; std::getline(groups, line);) {
        const size_t kind = line.find(':') + 1, path = line.find(':', kind) + 1;
        const bool isOld = line.compare(kind, path - kind, "memory:") == 0;
        if (!isOld && path != kind + 1) continue;
        const std::string folder = isOld ? "/sys/fs/cgroup/memory" : "/sys/fs/cgroup",
                          name = isOld ? "/memory.limit_in_bytes" : "/memory.max";
        for (std::string group = line.substr(path);; group.erase(group.rfind('/'))) {
            int64_t limit = 0;  // a word where there is none
            if (std::ifstream(folder + group + name) >> limit) most = std::min(most, limit);
            if (group.find('/') == std::string::npos) break;
        }
    }
    return most;
}

}  // namespace vexa
