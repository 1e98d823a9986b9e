// Loads the library that a registered class lives in.
#pragma once

#include <vexa/types.h>

#include <string>

namespace vexa {

void loadServer(const std::string& path);
bool loadServerOf(const Guid& classId);  // false when the class isn't registered
void loadAllServers();                   // all that are registered; one that can't be loaded is left out

}  // namespace vexa
