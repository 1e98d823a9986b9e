// Removes the pyramids or the mask from a TIFF file, which must have no unwritten changes. With the pyramids, GDAL 3.6
// would also remove a mask that was created after them, and make all NoData pixels valid. It can't remove a mask alone.
#pragma once

#include <string>

namespace vexa {

// True if there were any; false for other formats.
bool dropTiffPyramids(const std::string& path);
bool dropTiffMask(const std::string& path);

}  // namespace vexa
