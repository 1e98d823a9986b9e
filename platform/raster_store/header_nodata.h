// The value for no data in headers that are plain text. GDAL writes it there with few digits: the lowest float is then below
// all floats, the lowest integer another one, and no pixel has it any more.
#pragma once

#include <string>

namespace vexa {

// Writes all digits. False when there is nothing to correct, also for files of other formats.
bool correctNoData(const std::string& raster, double value);

}  // namespace vexa
