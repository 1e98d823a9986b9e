// Finds the pages of a multi-page TIFF file. Each page is a raster that can be opened by a name of its own. Pyramid
// levels and masks are in the same list of directories, but aren't pages.
#pragma once

#include <string>
#include <vector>

namespace host {

// Page numbers as GDAL counts them, from 1 on. Empty for other files and unreadable lists.
std::vector<int> pagesOf(const std::string& file);

}  // namespace host
