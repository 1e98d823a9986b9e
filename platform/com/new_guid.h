#pragma once

#include <vexa/types.h>

namespace vexa {

Guid newGuid();  // a random one, that nobody else has

}  // namespace vexa
