// Files that hold several variables, each a raster of its own: "ocean.nc/temp" opens one by its name, and "ocean.nc" the
// one with the most cells. The slices of a variable are its bands.
#pragma once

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

// The name by which such a path opens, as IsSubDataset knows it; all others are given back as they are. Whether there is
// such a variable is seen when it is opened.
std::string rasterNamed(const std::string& path);

void registerVariables();

}  // namespace vexa
