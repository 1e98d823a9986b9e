// What was delivered of a sensor's scene as one product: a folder or a file with a description and several rasters, which
// open by their names in it, "scene.SAFE/10m:EPSG_32632". The layouts are those that GDAL's drivers know: SAFE (Sentinel-1
// and -2), DIMAP, RADARSAT-2, and NITF files with several images.
#pragma once

#include <string>
#include <vector>

namespace vexa {

bool isSensorProduct(const std::string& path);
std::vector<std::string> namesInProduct(const std::string& product);

// The name by which such a part opens in GDAL, and for a product that is no raster as a whole that of its first part, the
// finest. All other paths are given back as they are.
std::string productRasterNamed(const std::string& path);

}  // namespace vexa
