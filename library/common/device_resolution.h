// How many pixels make an inch on a drawing surface, so that figures come out at a known size on paper.
#pragma once

#include <cstdint>

namespace vexa {

// `own` is what the surface says of itself; 0 when it doesn't know.
inline int32_t GetDeviceDpi(int32_t own) { return own != 0 ? own : 300; }

}  // namespace vexa
