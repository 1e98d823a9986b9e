#include "filter/focal_windows.h"

namespace vexa {

VEXA_FOCAL(float)
VEXA_FOCAL(double)

}  // namespace vexa
