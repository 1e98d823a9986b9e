#pragma once

#include <vexa/types.h>

namespace vexa {

Guid newGuid();  // a random, unique id

}  // namespace vexa
