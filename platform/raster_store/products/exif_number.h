// Reads numbers that a camera tells, as GDAL shows them.
#pragma once

#include <string>

namespace vexa {

// Numbers stand in brackets; degrees, minutes and seconds are three numbers. Not-a-number if `text` is anything else.
double exifNumber(const std::string& text);

}  // namespace vexa
