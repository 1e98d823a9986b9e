// Lists the variables of a multidimensional file (netCDF, HDF, Zarr, GRIB): arrays with more dimensions than a raster,
// such as temperature over time, depth and place.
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
    std::vector<double> values;  // the coordinate of each step; empty if the file has none, or has texts
};

struct Variable {
    std::string name;  // with its groups: "forecast/temp"
    std::string unit;
    rstPixelType type = PT_F64;
    std::vector<Dimension> dimensions;  // the last two are the rows and columns of a slice
};

// Lists all numeric variables with at least two dimensions. Raises STG_E_FILENOTFOUND, or E_FAIL if the file isn't
// multidimensional.
std::vector<Variable> variablesIn(const std::string& path);

}  // namespace vexa
