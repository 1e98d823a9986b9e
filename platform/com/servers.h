// Loads the library that contains a registered class.
#pragma once

#include <vexa/types.h>

#include <string>

namespace vexa {

void loadServer(const std::string& path);
bool loadServerOf(const Guid& classId);  // false when the class isn't registered
void loadAllServers();                   // all registered libraries; those that can't be loaded are skipped

}  // namespace vexa
