/*
 * Applies VEXA_FOCAL to the 8-bit pixel types, unsigned and signed.
 */
#include "filter/focal_windows.h"

namespace vexa {

VEXA_FOCAL(uint8_t)
VEXA_FOCAL(int8_t)

}  // namespace vexa
