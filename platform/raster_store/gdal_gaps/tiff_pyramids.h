// Takes the pyramids out of a TIFF file of which nobody has unwritten changes. GDAL takes a mask that was made after them along,
// and what were holes would be valid pixels.
#pragma once

#include <string>

namespace vexa {

// True when there were any; false also for files of other formats.
bool dropTiffPyramids(const std::string& path);

}  // namespace vexa
