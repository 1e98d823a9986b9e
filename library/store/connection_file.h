// Files that tell of a cloud store and how to reach it, as a JSON text with its "path", "provider" and "info".
#pragma once

#include <string>
#include <vector>

namespace vexa {

// From then on the calling thread knows the stores, and GDAL the keys to them, on all threads.
void readConnections(const std::vector<std::string>& paths);

}  // namespace vexa
