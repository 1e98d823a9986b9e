// How much memory this process may use, in bytes: that of its machine, or less where it or its container has a limit.
#pragma once

#include <cstdint>

namespace vexa {

int64_t usableMemory();

}  // namespace vexa
