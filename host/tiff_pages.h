// The pages of a TIFF file, which scanners and faxes bind together. Each is a raster that opens by a name of its own; levels of
// pyramids and masks stand in the same list, and are none.
#pragma once

#include <string>
#include <vector>

namespace host {

// Their numbers as GDAL counts them, from 1. Empty for all else, and where the list can't be read.
std::vector<int> pagesOf(const std::string& file);

}  // namespace host
