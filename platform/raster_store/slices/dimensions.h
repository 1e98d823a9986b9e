// Variables with more dimensions than a raster has, such as temperatures over time, depth and place: what a file (netCDF,
// HDF, Zarr, GRIB) holds of them.
//
//     const auto variables = variablesIn("ocean.nc");  // "temp" over "time", "depth", "lat", "lon"
#pragma once

#include <vexa/pixel_type.h>

#include <string>
#include <vector>

namespace vexa {

struct Dimension {
    std::string name;
    std::string unit;  // "days since 1950-01-01"
    uint64_t size = 0;
    std::vector<double> values;  // the place of each step; none when the file doesn't tell, or tells it in words
};

struct Variable {
    std::string name;  // with the groups that it lies in: "/forecast/temp"; the first '/' is left out
    std::string unit;
    rstPixelType type = PT_F64;
    std::vector<Dimension> dimensions;  // the last two are a slice's rows and columns
};

// Those with two dimensions or more that hold numbers. Raises STG_E_FILENOTFOUND or E_FAIL for what is no such file.
std::vector<Variable> variablesIn(const std::string& path);

}  // namespace vexa
