// Reads numbers that a camera tells, as GDAL shows them.
#pragma once

#include <string>

namespace vexa {

// Numbers stand in brackets; degrees, minutes and seconds are three numbers. Not-a-number if `text` is anything else.
double exifNumber(const std::string& text);

// How far that number may be off at most, because GDAL rounds each number in brackets to six digits: degrees with decimals
// are good to some metres only.
double exifRounding(const std::string& text);

}  // namespace vexa
