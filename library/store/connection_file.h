// Connection files: JSON files that describe a cloud store and its access by "path", "provider" and "info".
#pragma once

#include <string>
#include <vector>

namespace vexa {

// Registers the stores of these files for the calling thread, and their keys with GDAL for all threads.
void readConnections(const std::vector<std::string>& paths);

}  // namespace vexa
