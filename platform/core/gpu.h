// The graphics processors of the machine that commands can compute on. Nothing here does, so there are none; a host or a
// test that has some says so.
#pragma once

#include <cstdint>
#include <vector>

namespace vexa {

std::vector<uint64_t> gpuMemory();  // the bytes of each, by its number

}  // namespace vexa
