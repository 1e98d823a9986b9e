// The graphics processors that commands can compute on. This system has no code for them, so the list is empty unless a
// host or a test sets it.
#pragma once

#include <cstdint>
#include <vector>

namespace vexa {

std::vector<uint64_t> gpuMemory();  // the memory of each processor in bytes, by its number

}  // namespace vexa
