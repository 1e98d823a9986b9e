// Images are draped over an elevation model, which is a file of its own and may be deleted or renamed.
#pragma once

#include "platform/com/variant.h"

#include <string>

namespace vexa {

// The path of an elevation model that is given by its name and no longer exists; empty in any other case.
std::string lostGroundOf(const Variant& ground);

}  // namespace vexa
