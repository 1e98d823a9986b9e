// Loads the library that a registered class lives in.
#pragma once

#include <vexa/types.h>

#include <string>

namespace vexa {

void loadServer(const std::string& path);
bool loadServerOf(const Guid& classId);  // false when the class isn't registered

}  // namespace vexa
