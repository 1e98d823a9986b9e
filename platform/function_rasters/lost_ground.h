// Images are draped over an elevation model, which is a file of its own and may be deleted or renamed.
#pragma once

#include "platform/com/variant.h"

#include <string>

namespace vexa {

// The path of an elevation model that is given by its name; empty if it is open already, or on a server.
std::string groundPathOf(const Variant& ground);
std::string lostGroundOf(const Variant& ground);  // the same path if nothing is there any more; else empty

}  // namespace vexa
