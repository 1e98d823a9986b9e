// Removes the pyramids from a TIFF file, which must have no unwritten changes. GDAL 3.6 would also remove a
// mask that was created after the pyramids, and make all NoData pixels valid.
#pragma once

#include <string>

namespace vexa {

// True if there were any; false for other formats.
bool dropTiffPyramids(const std::string& path);

}  // namespace vexa
