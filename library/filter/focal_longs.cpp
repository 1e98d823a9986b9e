/*
 * Applies VEXA_FOCAL to the unsigned and signed 32-bit integer types.
 */
#include "filter/focal_windows.h"

namespace vexa {

VEXA_FOCAL(uint32_t)
VEXA_FOCAL(int32_t)

}  // namespace vexa
