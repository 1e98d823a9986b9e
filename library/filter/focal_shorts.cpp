/*
 * Instantiates the focal statistics for unsigned and signed 16-bit pixels.
 */
#include "filter/focal_windows.h"

namespace vexa {

VEXA_FOCAL(uint16_t)
VEXA_FOCAL(int16_t)

}  // namespace vexa
