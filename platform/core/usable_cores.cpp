#include "platform/core/usable_cores.h"

#include "platform/core/control_groups.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <thread>

#include <sched.h>

namespace vexa {

size_t usableCores() {
    // Read once, as most callers ask for each job. The cores that a thread is bound to may differ from thread to thread.
    static const double limit = std::min<double>(std::max(1U, std::thread::hardware_concurrency()), grantedCores());
    const auto cores = static_cast<size_t>(limit);
    cpu_set_t ownCores;
    if (::sched_getaffinity(0, sizeof ownCores, &ownCores) != 0) return cores;  // there are more than the set can hold
    return std::clamp<size_t>(static_cast<size_t>(CPU_COUNT(&ownCores)), 1, cores);
}

double grantedCores(const std::string& system) {
    double cores = INFINITY;
    const auto visit = [&](const std::string& folder, bool isOld) {
        double time = 0, period = 0;  // the time is a word or -1 if there is no limit
        if (isOld) {
            std::ifstream(folder + "/cpu.cfs_quota_us") >> time;
            std::ifstream(folder + "/cpu.cfs_period_us") >> period;
        } else std::ifstream(folder + "/cpu.max") >> time >> period;
        if (time > 0 && period > 0) cores = std::min(cores, std::ceil(time / period));
    };
    forEachControlGroup("cpu", visit, system);
    return cores;
}

}  // namespace vexa
