// Network drives, whose files other machines may use at any time. Their locks work, but memory isn't shared.
#pragma once

#include <string>

namespace vexa {

// False on the machine that lends its own disk to others.
bool isOnNetworkDrive(const std::string& path);

}  // namespace vexa
