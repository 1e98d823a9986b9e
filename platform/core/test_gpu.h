// Lets tests set the GPUs that the machine seems to have.
#pragma once

#include <cstdint>
#include <vector>

namespace vexa {

void setGpuMemory(std::vector<uint64_t> bytes);  // memory of each GPU

}  // namespace vexa
