// Finds BMP files with several pixels in a byte. GDAL can read them, but changing one makes it write outside of its
// memory.
#pragma once

#include <string>

namespace vexa {

bool sharesBytes(const std::string& bitmap);

}  // namespace vexa
