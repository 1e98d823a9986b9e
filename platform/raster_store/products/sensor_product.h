// Products of satellite sensors: a folder or a file with a description and several rasters, which are opened by their
// names within the product, such as "scene.SAFE/10m:EPSG_32632". GDAL's drivers know the layouts: SAFE (Sentinel-1 and
// Sentinel-2), DIMAP, RADARSAT-2, and NITF files with several images.
#pragma once

#include <string>
#include <vector>

namespace vexa {

bool isSensorProduct(const std::string& path);
std::vector<std::string> namesInProduct(const std::string& product);

// GDAL's name for a raster in a product. For a product that GDAL can't open as a whole, the name of its first raster,
// which has the finest resolution. Other paths are returned unchanged.
std::string productRasterNamed(const std::string& path);

}  // namespace vexa
