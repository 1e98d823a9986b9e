// BMP files with several pixels in a byte. GDAL reads them, but writes outside of its memory when one of them is changed.
#pragma once

#include <string>

namespace vexa {

bool sharesBytes(const std::string& bitmap);

}  // namespace vexa
