// Files that hold several variables, each a raster of its own: "ocean.nc/temp" opens one by its name, and "ocean.nc" the
// one with the most cells. The slices of a variable are its bands.
#pragma once

#include "platform/raster_store/gdal.h"

#include <string>
#include <vector>

namespace vexa {

struct VariablePath {
    std::string file, variable;  // "/data/ocean.nc" and "forecast/temp"
};
// None of both when no file stands in the path.
VariablePath splitVariablePath(const std::string& path);

// The names of a file's variables; none for files that are one raster, and for those that can't be read.
std::vector<std::string> variableNames(const std::string& file);

// The name by which such a path opens, as IsSubDataset knows it; all others are given back as they are, and files of MRF
// with the extension that they got when they were saved. Whether there is such a variable is seen when it is opened.
std::string rasterNamed(const std::string& path);

// What such a raster is called in its folder: "ocean.nc\temp", as lists of names have it.
std::string nameInFolder(const std::string& path);

// As GDAL opens a file, but for netCDF files whose names say HDF5: by these it would miss their places and dimensions.
DatasetHandle openByContent(const std::string& name, unsigned flags);

void registerVariables();

}  // namespace vexa
