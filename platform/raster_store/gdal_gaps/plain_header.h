// Corrects errors of GDAL in headers that are plain text. The functions return false when there is nothing to correct,
// or the file has another format.
#pragma once

#include <string>

namespace vexa {

// Corrects a NoData value that GDAL has rounded. A rounded lowest float lies outside of the range of floats, and a
// rounded lowest integer is another number, so no pixel would match it. `replacesOthers`: the header may also have another
// value, as GDAL doesn't replace that of a BIL file.
bool correctNoData(const std::string& raster, double value, bool replacesOthers = false);
bool dropNoData(const std::string& raster);  // GDAL leaves the value in the header of an ENVI or BIL file
// Corrects the unit of an ENVI file to US survey feet. GDAL writes international feet, which puts a raster at the far
// end of a state some feet off. `metres`: the length of the map's unit.
bool correctFeet(const std::string& raster, double metres);

}  // namespace vexa
