// Tells which files a raster shows that has no pixels of its own.
#pragma once

#include <vexa/containers.h>

namespace vexa {

// The files that a virtual raster, function raster or mosaic dataset names, with the elevation models of its images, by
// their real paths. They needn't exist, and may show others in turn. Empty for all other rasters, and for one that can't
// be read. The raster is given by its real path, too.
HRESULT ListShownFiles(BSTR raster, IStringArray** files);

}  // namespace vexa
