// Machines of tests have whatever GPUs the test wants.
#pragma once

#include <cstdint>
#include <vector>

namespace vexa {

void setGpuMemory(std::vector<uint64_t> bytes);  // of each

}  // namespace vexa
