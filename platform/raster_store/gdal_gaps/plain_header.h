// What GDAL gets wrong in headers that are plain text. All answer false when there is nothing to correct, also for files of
// other formats.
#pragma once

#include <string>

namespace vexa {

// It writes the value for no data with few digits: the lowest float is then below all floats, the lowest integer another
// one, and no pixel has it any more.
bool correctNoData(const std::string& raster, double value);
// ENVI files know more than one foot: at the far end of a state these lie some feet apart. `metres` a unit of the map.
bool correctFeet(const std::string& raster, double metres);

}  // namespace vexa
