// The heights that images are shown over are a file of its own, which may be deleted or renamed.
#pragma once

#include "platform/com/variant.h"

#include <string>

namespace vexa {

// The path of such a raster that was told by name and isn't there any more; empty for any other.
std::string lostGroundOf(const Variant& ground);

}  // namespace vexa
