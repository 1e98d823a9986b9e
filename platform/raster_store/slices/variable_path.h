// Files with several variables, each a raster of its own: "ocean.nc/temp" opens a variable by its name, and "ocean.nc"
// the one with the most cells. The slices of a variable are its bands.
#pragma once

#include "platform/raster_store/gdal.h"

#include <string>
#include <vector>

namespace vexa {

struct VariablePath {
    std::string file, variable;  // "/data/ocean.nc" and "forecast/temp"
};
// Both strings are empty if no part of the path is a file.
VariablePath splitVariablePath(const std::string& path);

// The names of a file's variables; empty if the file is a single raster, or can't be read.
std::vector<std::string> variableNames(const std::string& file);

// Translates a path to the name by which its raster opens (see IsSubDataset). A saved MRF raster gets its extension.
// Other paths are returned unchanged. It isn't checked here whether the variable exists.
std::string rasterNamed(const std::string& path);

// The name of such a raster in lists of a folder's content: "ocean.nc\temp".
std::string nameInFolder(const std::string& path);

// Opens a file with GDAL. For a netCDF-4 file with the extension of HDF5, GDAL would choose a driver that misses its
// georeference and dimensions; here it is opened as netCDF.
DatasetHandle openByContent(const std::string& name, unsigned flags);

void registerVariables();

}  // namespace vexa
