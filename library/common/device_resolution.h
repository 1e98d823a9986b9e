// The resolution of a drawing surface in pixels per inch, which gives figures a known size on paper.
#pragma once

#include <cstdint>

namespace vexa {

// `own` is the surface's own resolution; 0 if it isn't known.
inline int32_t GetDeviceDpi(int32_t own) { return own != 0 ? own : 300; }

}  // namespace vexa
